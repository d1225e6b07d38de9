#!/bin/sh
# Runs lx-compose as a user does. The arguments are its path and that of lx-draw; libjpeg's own
# programs vary the inputs and judge the outputs.
set -eu
compose=$1 draw=$2
export LC_ALL=C
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
mkdir out

fail() {
  echo "FAILED after 'lx-compose $last': $*"
  cat stdout stderr
  exit 1
}

# holds FILE PATTERN: the file is one line that matches, or is empty like the pattern.
holds() {
  if [ -z "$2" ]; then [ ! -s "$1" ]; else [ "$(wc -l <"$1")" = 1 ] && grep -Eqx "$2" "$1"; fi
}

# expect STATUS STDOUT STDERR ARGUMENT...
expect() {
  wanted=$1 said=$2 complained=${3:+lx-compose: $3} status=0
  shift 3
  last=$*
  rm -f out/*
  "$compose" "$@" >stdout 2>stderr || status=$?
  [ $status = "$wanted" ] || fail "status $status"
  holds stdout "$said" || fail "wanted '$said'"
  holds stderr "$complained" || fail "wanted '$complained'"
  case $wanted in
    0 | 3) [ "$(ls -A out)" = o.jpg ] || fail "no output, or more than that" ;;
    *) [ -z "$(ls -A out)" ] || fail "a file is left" ;;
  esac
}

# alike A B: the two have one size, and their red, green and blue differ by less than 3 on average.
alike() {
  djpeg -rgb "$1" | od -An -v -tu1 -w1 >a.txt
  djpeg -rgb "$2" | od -An -v -tu1 -w1 | paste a.txt - |
    awk 'NF != 2 { sum = 1e9 } { sum += $1 > $2 ? $1 - $2 : $2 - $1 } END { exit sum >= 3 * NR }' ||
    fail "$1 is not like $2"
}

# cut_out SIZE+X+Y SOURCE TARGET
cut_out() { jpegtran -crop "$1" -outfile "$3" "$2"; }

# with_metadata TEXT SOURCE TARGET: Exif data with a link to a thumbnail and a text of four letters,
# an index of further pictures, and a colour profile in two pieces.
with_metadata() {
  {
    printf '\377\330\377\341\0\32Exif\0\0II*\0\10\0\0\0\0\0link%s' "$1"
    printf '\377\342\0\10MPF\0at'
    printf '\377\342\0\22ICC_PROFILE\0\1\2to\377\342\0\22ICC_PROFILE\0\2\2ne'
    tail -c +3 "$2"
  } >"$3"
}

"$draw" bracket 384 dark.jpg middle.jpg bright.jpg
composed='composed in [0-9]+ ms: out/o.jpg'
"$compose" --help | grep -q '^Usage: lx-compose hdr'

# A composition, and the same from other kinds of JPEG.
expect 0 "384 x 288, $composed" '' hdr dark.jpg middle.jpg bright.jpg -o out/o.jpg
mv out/o.jpg hdr.jpg
djpeg dark.jpg | cjpeg -quality 98 -sample 1x1 >444.jpg
djpeg middle.jpg | cjpeg -quality 98 -sample 2x1 >422.jpg
jpegtran -progressive bright.jpg >progressive.jpg
expect 0 "384 x 288, $composed" '' --output out/o.jpg hdr 444.jpg 422.jpg progressive.jpg
alike out/o.jpg hdr.jpg
expect 0 "384 x 288, $composed" '' hdr dark.jpg middle.jpg bright.jpg --target 4 -o out/o.jpg
# Version 2 has another light in the window, and towards the right and lower edges.
cut_out 144x192+0+0 hdr.jpg corner.jpg
cut_out 144x192+0+0 out/o.jpg corner_of_version_2.jpg
alike corner_of_version_2.jpg corner.jpg
expect 0 "384 x 288, $composed" '' hdr middle.jpg bright.jpg dark.jpg -o out/o.jpg
cmp out/o.jpg hdr.jpg || fail "the order counts"

# Odd sides are cut. The Exif data, without the thumbnail, and the profile are the middle frame's.
for name in dark middle bright; do
  cut_out 383x287+0+0 $name.jpg odd.jpg
  with_metadata "$(printf %.4s $name)" odd.jpg odd_$name.jpg
done
expect 0 "382 x 286, $composed" '' hdr odd_dark.jpg odd_middle.jpg odd_bright.jpg -o out/o.jpg
{
  printf '\377\330\377\341\0\32Exif\0\0II*\0\10\0\0\0\0\0\0\0\0\0midd'
  printf '\377\342\0\22ICC_PROFILE\0\1\2to\377\342\0\22ICC_PROFILE\0\2\2ne'
} >start
head -c 70 out/o.jpg | cmp - start || fail "other metadata"

# A new file has the usual rights. One that is written over keeps its own and its links, and nothing
# of a longer picture.
[ "$(stat -c %a hdr.jpg)" = "$(stat -c %a stdout)" ] || fail "unusual rights"
cat middle.jpg bright.jpg hdr.jpg >old.jpg
chmod 640 old.jpg
ln old.jpg same.jpg
ln -s old.jpg link_to_old.jpg
last='hdr dark.jpg middle.jpg bright.jpg -o link_to_old.jpg'
"$compose" hdr dark.jpg middle.jpg bright.jpg -o link_to_old.jpg >stdout 2>stderr || fail "no output"
cmp same.jpg hdr.jpg || fail "another picture behind the links"
[ "$(stat -c %a old.jpg)" = 640 ] || fail "other rights"

# The standard output takes the picture alone, be it a file or a pipe.
last='hdr dark.jpg middle.jpg bright.jpg -o /dev/stdout'
"$compose" hdr dark.jpg middle.jpg bright.jpg -o /dev/stdout 2>stderr >redirected.jpg
cmp redirected.jpg hdr.jpg || fail "another file"
"$compose" hdr dark.jpg middle.jpg bright.jpg -o /dev/stdout 2>stderr | cmp - hdr.jpg ||
  fail "another stream"

# What cannot be aligned: one frame is left out, and with two the output is the middle frame, colour
# or grey.
for name in dark middle bright; do
  cut_out 352x288+0+0 $name.jpg still_$name.jpg
  cut_out 352x288+16+0 $name.jpg moved_$name.jpg
done
for level in 0 128 255; do
  { printf 'P2 352 288 255\n' && yes $level | head -n $((352 * 288)); } | cjpeg >all_$level.jpg
done
left_out='is left out, because it could not be aligned with still_middle.jpg'
while read -r dark bright culprit; do
  expect 0 "352 x 288, $composed" "$culprit $left_out" \
    hdr "$bright" still_middle.jpg "$dark" -o out/o.jpg
  expect 0 "352 x 288, $composed" "an exposure $left_out" \
    hdr "$dark" still_middle.jpg "$bright" -t 4 -o out/o.jpg
done <<END
still_dark.jpg moved_bright.jpg moved_bright.jpg
still_dark.jpg all_255.jpg all_255.jpg
all_0.jpg still_bright.jpg all_0.jpg
END
no_match='not composed, because the other exposures could not be aligned'
expect 3 '' "$no_match: .*" \
  hdr still_dark.jpg moved_middle.jpg still_bright.jpg -t 4 -o out/o.jpg
jpegtran -grayscale moved_middle.jpg >plain_grey.jpg
with_metadata grey plain_grey.jpg grey.jpg
for middle in moved_middle.jpg grey.jpg; do
  expect 3 '' "$no_match: out/o.jpg shows $middle alone" \
    hdr still_dark.jpg $middle still_bright.jpg -o out/o.jpg
  alike out/o.jpg $middle
done
! grep -q ICC_PROFILE out/o.jpg || fail "a grey profile for a picture in colour"
for size in 6x288 384x76 3x3; do
  cut_out $size+0+0 middle.jpg tiny.jpg
  expect 3 '' 'not composed, because the pictures are too small: .*' \
    hdr tiny.jpg tiny.jpg tiny.jpg -o out/o.jpg
done
{ printf 'P5 8066 96 255\n' && head -c $((8066 * 96)) /dev/zero; } | cjpeg >wide.jpg
expect 3 '' 'not composed, because version 2 takes no more than 8064 columns: .*' \
  hdr wide.jpg wide.jpg wide.jpg -t 4 -o out/o.jpg

# What equals the middle frame may still be composed.
for target in 0 4; do
  expect 0 "352 x 288, $composed" '' \
    hdr all_128.jpg all_128.jpg all_128.jpg -t $target -o out/o.jpg
done

# A dark burst in both versions: the gain counts, and frames beyond the limit are not even read.
"$draw" burst 384 0.jpg 1.jpg 2.jpg
for target in 0 6; do
  expect 0 "384 x 288, $composed" '' ull 0.jpg 1.jpg 2.jpg --target $target -o out/o.jpg
  mv out/o.jpg ull.jpg
  expect 0 "384 x 288, $composed" '' ull 0.jpg 1.jpg 2.jpg -t $target --gain 80.5 -o out/o.jpg
  ! cmp -s out/o.jpg ull.jpg || fail "the gain changes nothing"
done
expect 0 "384 x 288, $composed" 'only the first 8 frames are used' \
  ull ?.jpg ?.jpg 0.jpg 1.jpg missing.jpg -o out/o.jpg
cut_out 352x288+0+0 0.jpg still.jpg
cut_out 352x288+16+0 0.jpg moved.jpg
expect 3 '' 'not composed, because the other frames add nothing, .*: out/o.jpg shows still.jpg alone' \
  ull still.jpg moved.jpg -o out/o.jpg
expect 3 '' 'not composed, because version 2 merges nothing at a gain near 8: .*' \
  ull 0.jpg 1.jpg -t 6 -g 8.3 -o out/o.jpg
expect 1 '' 'the pictures are too small' ull tiny.jpg -o out/o.jpg

# Files that cannot be used.
echo 'no picture' >text.jpg
head -c 9000 middle.jpg >short.jpg
{ cat short.jpg && printf '\377\331'; } >damaged.jpg
djpeg middle.jpg | cjpeg -rgb >rgb.jpg
cut_out 1x8+0+0 middle.jpg line.jpg
while read -r middle output message; do
  expect 1 '' "$message" hdr dark.jpg "$middle" bright.jpg -o "$output"
done <<END
missing.jpg out/o.jpg cannot read missing.jpg: No such file or directory
out out/o.jpg cannot read out: Is a directory
text.jpg out/o.jpg cannot read text.jpg: not a JPEG file
short.jpg out/o.jpg cannot read short.jpg: the file is cut off
damaged.jpg out/o.jpg cannot read damaged.jpg: Corrupt JPEG data: .*
rgb.jpg out/o.jpg cannot read rgb.jpg: its colours are neither YCbCr nor grey; export it as sRGB
line.jpg out/o.jpg cannot read line.jpg: the picture is too small
odd_middle.jpg out/o.jpg the sizes differ: dark.jpg is 384 x 288, odd_middle.jpg is 383 x 287
middle.jpg out/none/o.jpg cannot write out/none/o.jpg: No such file or directory
middle.jpg out cannot write out: Is a directory
END

# Wrong command lines.
ln -s middle.jpg link.jpg
while IFS=: read -r arguments message; do
  # shellcheck disable=SC2086
  expect 2 '' "$message \(see lx-compose --help\)" $arguments
done <<END
:a command is missing
mix dark.jpg -o out/o.jpg:there is no command mix
hdr dark.jpg middle.jpg -o out/o.jpg:hdr takes three files: a dark, a middle and a bright exposure
hdr dark.jpg middle.jpg bright.jpg:-o OUTPUT is missing
hdr dark.jpg middle.jpg bright.jpg -o:-o needs a value
hdr dark.jpg middle.jpg bright.jpg -o link.jpg:OUTPUT would replace the photograph middle.jpg
ull -o out/o.jpg:ull takes the files of a burst
ull 0.jpg --target 4 -o out/o.jpg:ull has no target 4
ull 0.jpg --gain -1 -o out/o.jpg:--gain takes a number from 0, not -1
hdr --fast:there is no option --fast
END

# As on a full disk, a new file does not stay, and an old one stays as it was.
echo old >old.jpg
ulimit -f 8
expect 1 '' 'cannot write out/o.jpg: File too large' hdr dark.jpg middle.jpg bright.jpg -o out/o.jpg
expect 1 '' 'cannot write old.jpg: File too large' hdr dark.jpg middle.jpg bright.jpg -o old.jpg
[ "$(cat old.jpg)" = old ] || fail "another old file"
