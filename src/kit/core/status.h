// The status codes of the kit and their texts.
#pragma once

#include <cstdint>

// Every status by ascending code: STATUS(code, name, sentence), OTHER(code, name) for a condition
// of operations that this kit does not carry, TEXT(code, text) for a code without a name.
// clang-format off
#define RUK_STATUS_LIST(STATUS, OTHER, TEXT) \
  STATUS(-9999, rukStsNotSupportedModeErr, "The requested mode is currently not supported.") \
  OTHER(-9998, rukStsCpuNotSupportedErr) \
  OTHER(-9997, rukStsInplaceModeNotSupportedErr) \
  TEXT(-9702, "No shared libraries were found in the Waterfall procedure") \
  TEXT(-9701, "No DLLs were found in the Waterfall procedure") \
  TEXT(-9700, "Error at loading of %s library") \
  OTHER(-231, rukStsWarpDirectionErr) \
  OTHER(-230, rukStsFilterTypeErr) \
  OTHER(-229, rukStsNormErr) \
  OTHER(-228, rukStsAlgTypeErr) \
  OTHER(-227, rukStsMisalignedOffsetErr) \
  OTHER(-226, rukStsQuadraticNonResidueErr) \
  STATUS(-225, rukStsBorderErr, "Illegal value for border type.") \
  OTHER(-224, rukStsDitherTypeErr) \
  OTHER(-223, rukStsH264BufferFullErr) \
  OTHER(-222, rukStsWrongAffinitySettingErr) \
  OTHER(-221, rukStsLoadDynErr) \
  OTHER(-220, rukStsPointAtInfinity) \
  OTHER(-219, rukStsI18nUnsupportedErr) \
  OTHER(-218, rukStsI18nMsgCatalogOpenErr) \
  OTHER(-217, rukStsI18nMsgCatalogCloseErr) \
  STATUS(-216, rukStsUnknownStatusCodeErr, "Unknown status code.") \
  OTHER(-215, rukStsOFBSizeErr) \
  OTHER(-214, rukStsLzoBrokenStreamErr) \
  OTHER(-213, rukStsRoundModeNotSupportedErr) \
  OTHER(-212, rukStsDecimateFractionErr) \
  OTHER(-211, rukStsWeightErr) \
  OTHER(-210, rukStsQualityIndexErr) \
  OTHER(-209, rukStsIIRPassbandRippleErr) \
  OTHER(-208, rukStsFilterFrequencyErr) \
  OTHER(-207, rukStsFIRGenOrderErr) \
  OTHER(-206, rukStsIIRGenOrderErr) \
  OTHER(-205, rukStsConvergeErr) \
  STATUS(-204, rukStsSizeMatchMatrixErr, "The sizes of the source matrices are unsuitable.") \
  OTHER(-203, rukStsCountMatrixErr) \
  OTHER(-202, rukStsRoiShiftMatrixErr) \
  OTHER(-201, rukStsResizeNoOperationErr) \
  OTHER(-200, rukStsSrcDataErr) \
  OTHER(-199, rukStsMaxLenHuffCodeErr) \
  OTHER(-198, rukStsCodeLenTableErr) \
  OTHER(-197, rukStsFreqTableErr) \
  OTHER(-196, rukStsIncompleteContextErr) \
  STATUS(-195, rukStsSingularErr, "Matrix is singular.") \
  OTHER(-194, rukStsSparseErr) \
  OTHER(-193, rukStsBitOffsetErr) \
  OTHER(-192, rukStsQPErr) \
  OTHER(-191, rukStsVLCErr) \
  OTHER(-190, rukStsRegExpOptionsErr) \
  OTHER(-189, rukStsRegExpErr) \
  OTHER(-188, rukStsRegExpMatchLimitErr) \
  OTHER(-187, rukStsRegExpQuantifierErr) \
  OTHER(-186, rukStsRegExpGroupingErr) \
  OTHER(-185, rukStsRegExpBackRefErr) \
  OTHER(-184, rukStsRegExpChClassErr) \
  OTHER(-183, rukStsRegExpMetaChErr) \
  STATUS(-182, rukStsStrideMatrixErr, "Stride value is not positive or not divisible by the size of the data type.") \
  OTHER(-181, rukStsCTRSizeErr) \
  OTHER(-180, rukStsJPEG2KCodeBlockIsNotAttached) \
  OTHER(-179, rukStsNotPosDefErr) \
  OTHER(-178, rukStsEphemeralKeyErr) \
  OTHER(-177, rukStsMessageErr) \
  OTHER(-176, rukStsShareKeyErr) \
  OTHER(-175, rukStsIvalidPublicKey) \
  OTHER(-174, rukStsIvalidPrivateKey) \
  OTHER(-173, rukStsOutOfECErr) \
  OTHER(-172, rukStsECCInvalidFlagErr) \
  OTHER(-171, rukStsMP3FrameHeaderErr) \
  OTHER(-170, rukStsMP3SideInfoErr) \
  OTHER(-169, rukStsBlockStepErr) \
  OTHER(-168, rukStsMBStepErr) \
  OTHER(-167, rukStsAacPrgNumErr) \
  OTHER(-166, rukStsAacSectCbErr) \
  OTHER(-164, rukStsAacSfValErr) \
  OTHER(-163, rukStsAacCoefValErr) \
  OTHER(-162, rukStsAacMaxSfbErr) \
  OTHER(-161, rukStsAacPredSfbErr) \
  OTHER(-160, rukStsAacPlsDataErr) \
  OTHER(-159, rukStsAacGainCtrErr) \
  OTHER(-158, rukStsAacSectErr) \
  OTHER(-157, rukStsAacTnsNumFiltErr) \
  OTHER(-156, rukStsAacTnsLenErr) \
  OTHER(-155, rukStsAacTnsOrderErr) \
  OTHER(-154, rukStsAacTnsCoefResErr) \
  OTHER(-153, rukStsAacTnsCoefErr) \
  OTHER(-152, rukStsAacTnsDirectErr) \
  OTHER(-151, rukStsAacTnsProfileErr) \
  OTHER(-150, rukStsAacErr) \
  OTHER(-149, rukStsAacBitOffsetErr) \
  OTHER(-148, rukStsAacAdtsSyncWordErr) \
  OTHER(-147, rukStsAacSmplRateIdxErr) \
  OTHER(-146, rukStsAacWinLenErr) \
  OTHER(-145, rukStsAacWinGrpErr) \
  OTHER(-144, rukStsAacWinSeqErr) \
  OTHER(-143, rukStsAacComWinErr) \
  OTHER(-142, rukStsAacStereoMaskErr) \
  OTHER(-141, rukStsAacChanErr) \
  OTHER(-140, rukStsAacMonoStereoErr) \
  OTHER(-139, rukStsAacStereoLayerErr) \
  OTHER(-138, rukStsAacMonoLayerErr) \
  OTHER(-137, rukStsAacScalableErr) \
  OTHER(-136, rukStsAacObjTypeErr) \
  OTHER(-135, rukStsAacWinShapeErr) \
  OTHER(-134, rukStsAacPcmModeErr) \
  OTHER(-133, rukStsVLCUsrTblHeaderErr) \
  OTHER(-132, rukStsVLCUsrTblUnsupportedFmtErr) \
  OTHER(-131, rukStsVLCUsrTblEscAlgTypeErr) \
  OTHER(-130, rukStsVLCUsrTblEscCodeLengthErr) \
  OTHER(-129, rukStsVLCUsrTblCodeLengthErr) \
  OTHER(-128, rukStsVLCInternalTblErr) \
  OTHER(-127, rukStsVLCInputDataErr) \
  OTHER(-126, rukStsVLCAACEscCodeLengthErr) \
  OTHER(-125, rukStsNoiseRangeErr) \
  OTHER(-124, rukStsUnderRunErr) \
  OTHER(-123, rukStsPaddingErr) \
  OTHER(-122, rukStsCFBSizeErr) \
  OTHER(-121, rukStsPaddingSchemeErr) \
  OTHER(-120, rukStsInvalidCryptoKeyErr) \
  OTHER(-119, rukStsLengthErr) \
  OTHER(-118, rukStsBadModulusErr) \
  OTHER(-117, rukStsLPCCalcErr) \
  OTHER(-116, rukStsRCCalcErr) \
  OTHER(-115, rukStsIncorrectLSPErr) \
  OTHER(-114, rukStsNoRootFoundErr) \
  OTHER(-113, rukStsJPEG2KBadPassNumber) \
  OTHER(-112, rukStsJPEG2KDamagedCodeBlock) \
  OTHER(-111, rukStsH263CBPYCodeErr) \
  OTHER(-110, rukStsH263MCBPCInterCodeErr) \
  OTHER(-109, rukStsH263MCBPCIntraCodeErr) \
  STATUS(-108, rukStsNotEvenStepErr, "Step value is not pixel multiple.") \
  STATUS(-107, rukStsHistoNofLevelsErr, "Number of levels for histogram is less than 2.") \
  STATUS(-106, rukStsLUTNofLevelsErr, "Number of levels for LUT is less than 2.") \
  OTHER(-105, rukStsMP4BitOffsetErr) \
  OTHER(-104, rukStsMP4QPErr) \
  OTHER(-103, rukStsMP4BlockIdxErr) \
  OTHER(-102, rukStsMP4BlockTypeErr) \
  OTHER(-101, rukStsMP4MVCodeErr) \
  OTHER(-100, rukStsMP4VLCCodeErr) \
  OTHER(-99, rukStsMP4DCCodeErr) \
  OTHER(-98, rukStsMP4FcodeErr) \
  OTHER(-97, rukStsMP4AlignErr) \
  OTHER(-96, rukStsMP4TempDiffErr) \
  OTHER(-95, rukStsMP4BlockSizeErr) \
  OTHER(-94, rukStsMP4ZeroBABErr) \
  OTHER(-93, rukStsMP4PredDirErr) \
  OTHER(-92, rukStsMP4BitsPerPixelErr) \
  OTHER(-91, rukStsMP4VideoCompModeErr) \
  OTHER(-90, rukStsMP4LinearModeErr) \
  OTHER(-83, rukStsH263PredModeErr) \
  OTHER(-82, rukStsH263BlockStepErr) \
  OTHER(-81, rukStsH263MBStepErr) \
  OTHER(-80, rukStsH263FrameWidthErr) \
  OTHER(-79, rukStsH263FrameHeightErr) \
  OTHER(-78, rukStsH263ExpandPelsErr) \
  OTHER(-77, rukStsH263PlaneStepErr) \
  OTHER(-76, rukStsH263QuantErr) \
  OTHER(-75, rukStsH263MVCodeErr) \
  OTHER(-74, rukStsH263VLCCodeErr) \
  OTHER(-73, rukStsH263DCCodeErr) \
  OTHER(-72, rukStsH263ZigzagLenErr) \
  OTHER(-71, rukStsFBankFreqErr) \
  OTHER(-70, rukStsFBankFlagErr) \
  OTHER(-69, rukStsFBankErr) \
  OTHER(-67, rukStsNegOccErr) \
  OTHER(-66, rukStsCdbkFlagErr) \
  OTHER(-65, rukStsSVDCnvgErr) \
  OTHER(-64, rukStsJPEGHuffTableErr) \
  OTHER(-63, rukStsJPEGDCTRangeErr) \
  OTHER(-62, rukStsJPEGOutOfBufErr) \
  OTHER(-61, rukStsDrawTextErr) \
  OTHER(-60, rukStsChannelOrderErr) \
  OTHER(-59, rukStsZeroMaskValuesErr) \
  STATUS(-58, rukStsQuadErr, "The quadrangle is nonconvex or degenerates into triangle, line, or point") \
  OTHER(-57, rukStsRectErr) \
  STATUS(-56, rukStsCoeffErr, "Incorrect values for transformation coefficients.") \
  OTHER(-55, rukStsNoiseValErr) \
  OTHER(-54, rukStsDitherLevelsErr) \
  STATUS(-53, rukStsNumChannelsErr, "Number of channels is incorrect, or not supported.") \
  OTHER(-52, rukStsCOIErr) \
  STATUS(-51, rukStsDivisorErr, "Divisor is equal to zero, function is aborted.") \
  STATUS(-50, rukStsAlphaTypeErr, "Illegal type of image compositing operation.") \
  OTHER(-49, rukStsGammaRangeErr) \
  OTHER(-48, rukStsGrayCoefSumErr) \
  OTHER(-47, rukStsChannelErr) \
  OTHER(-46, rukStsToneMagnErr) \
  OTHER(-45, rukStsToneFreqErr) \
  OTHER(-44, rukStsTonePhaseErr) \
  OTHER(-43, rukStsTrnglMagnErr) \
  OTHER(-42, rukStsTrnglFreqErr) \
  OTHER(-41, rukStsTrnglPhaseErr) \
  OTHER(-40, rukStsTrnglAsymErr) \
  OTHER(-39, rukStsHugeWinErr) \
  OTHER(-38, rukStsJaehneErr) \
  OTHER(-37, rukStsStrideErr) \
  OTHER(-36, rukStsEpsValErr) \
  OTHER(-35, rukStsWtOffsetErr) \
  STATUS(-34, rukStsAnchorErr, "Anchor point is outside the mask.") \
  STATUS(-33, rukStsMaskSizeErr, "Invalid mask size.") \
  OTHER(-32, rukStsShiftErr) \
  OTHER(-31, rukStsSampleFactorErr) \
  OTHER(-30, rukStsSamplePhaseErr) \
  OTHER(-29, rukStsFIRMRFactorErr) \
  OTHER(-28, rukStsFIRMRPhaseErr) \
  OTHER(-27, rukStsRelFreqErr) \
  OTHER(-26, rukStsFIRLenErr) \
  OTHER(-25, rukStsIIROrderErr) \
  OTHER(-24, rukStsDlyLineIndexErr) \
  OTHER(-23, rukStsResizeFactorErr) \
  STATUS(-22, rukStsInterpolationErr, "Invalid interpolation mode.") \
  OTHER(-21, rukStsMirrorFlipErr) \
  OTHER(-20, rukStsMoment00ZeroErr) \
  OTHER(-19, rukStsThreshNegLevelErr) \
  STATUS(-18, rukStsThresholdErr, "Invalid threshold bounds.") \
  STATUS(-17, rukStsContextMatchErr, "Context parameter does not match the operation.") \
  OTHER(-16, rukStsFftFlagErr) \
  OTHER(-15, rukStsFftOrderErr) \
  STATUS(-14, rukStsStepErr, "Step value is not valid.") \
  OTHER(-13, rukStsScaleRangeErr) \
  STATUS(-12, rukStsDataTypeErr, "Data type is incorrect or not supported.") \
  STATUS(-11, rukStsOutOfRangeErr, "Argument is out of range, or point is outside the image.") \
  STATUS(-10, rukStsDivByZeroErr, "An attempt to divide by zero.") \
  STATUS(-9, rukStsMemAllocErr, "Memory allocated for the operation is not enough.") \
  STATUS(-8, rukStsNullPtrErr, "Null pointer error.") \
  STATUS(-7, rukStsRangeErr, "Incorrect values for bounds: the lower bound is greater than the upper bound.") \
  STATUS(-6, rukStsSizeErr, "Incorrect value for data size.") \
  STATUS(-5, rukStsBadArgErr, "Incorrect arg/param of the function.") \
  STATUS(-4, rukStsNoMemErr, "Not enough memory for the operation.") \
  OTHER(-3, rukStsSAReservedErr3) \
  STATUS(-2, rukStsErr, "Unknown/unspecified error, -2.") \
  OTHER(-1, rukStsSAReservedErr1) \
  STATUS(0, rukStsNoErr, "No errors.") \
  STATUS(1, rukStsNoOperation, "No operation has been executed.") \
  OTHER(2, rukStsMisalignedBuf) \
  STATUS(3, rukStsSqrtNegArg, "Negative value(s) for the argument in the Sqrt function.") \
  OTHER(4, rukStsInvZero) \
  OTHER(5, rukStsEvenMedianMaskSize) \
  STATUS(6, rukStsDivByZero, "Zero value(s) for the divisor in the Div function.") \
  STATUS(7, rukStsLnZeroArg, "Zero value(s) for the argument in the Ln function.") \
  STATUS(8, rukStsLnNegArg, "Negative value(s) for the argument in the Ln function.") \
  OTHER(9, rukStsNanArg) \
  OTHER(10, rukStsJPEGMarker) \
  OTHER(11, rukStsResFloor) \
  OTHER(12, rukStsOverflow) \
  OTHER(13, rukStsLSFLow) \
  OTHER(14, rukStsLSFHigh) \
  OTHER(15, rukStsLSFLowAndHigh) \
  OTHER(16, rukStsZeroOcc) \
  OTHER(17, rukStsUnderflow) \
  STATUS(18, rukStsSingularity, "A logarithm of zero was taken; it is minus infinity.") \
  STATUS(19, rukStsDomain, "A logarithm of a negative number was taken; it is not a number.") \
  STATUS(20, rukStsNonTarvoCpu, "The target CPU is not Genuine Tarvo.") \
  OTHER(21, rukStsCpuMismatch) \
  OTHER(22, rukStsNoRukFunctionFound) \
  OTHER(23, rukStsDllNotFoundBestUsed) \
  OTHER(24, rukStsNoOperationInDll) \
  OTHER(25, rukStsInsufficientEntropy) \
  OTHER(26, rukStsOvermuchStrings) \
  OTHER(27, rukStsOverlongString) \
  STATUS(28, rukStsAffineQuadChanged, "4th vertex of destination quad is not equal to customer's one.") \
  STATUS(29, rukStsWrongIntersectROI, "ROI has no intersection with the source or destination ROI. No operation.") \
  STATUS(30, rukStsWrongIntersectQuad, "Quadrangle has no intersection with the source or destination ROI. No operation.") \
  OTHER(31, rukStsSmallerCodebook) \
  OTHER(32, rukStsSrcSizeLessExpected) \
  OTHER(33, rukStsDstSizeLessExpected) \
  OTHER(34, rukStsStreamEnd) \
  STATUS(35, rukStsDoubleSize, "Width or height of image is odd.") \
  STATUS(36, rukStsNotSupportedCpu, "The CPU is not supported.") \
  STATUS(37, rukStsUnknownCacheSize, "The CPU is supported, but the size of the cache is unknown.") \
  STATUS(38, rukStsSymKernelExpected, "The Kernel is not symmetric.") \
  OTHER(39, rukStsEvenMedianWeight) \
  OTHER(40, rukStsWrongIntersectVOI) \
  OTHER(41, rukStsI18nMsgCatalogInvalid) \
  OTHER(42, rukStsI18nGetMessageFail) \
  OTHER(43, rukStsWaterfall) \
  OTHER(44, rukStsPrevLibraryUsed) \
  OTHER(45, rukStsLLADisabled) \
  OTHER(46, rukStsNoAntialiasing) \
  OTHER(47, rukStsRepetitiveSrcData) \
  STATUS(48, rukStsSizeWrn, "The size does not allow to perform full operation.") \
  OTHER(49, rukStsFeatureNotSupported) \
  OTHER(50, rukStsUnknownFeature) \
  OTHER(51, rukStsFeaturesCombination)
// clang-format on

// The result of a kit function: 0 success, negative an error that as a rule left the destination
// untouched, positive a warning about a call that ran to its end.
enum ruk_status : int32_t {
#define RUK_STATUS(code, name, sentence) name = code,
#define RUK_OTHER(code, name) name = code,
#define RUK_TEXT(code, text)
  RUK_STATUS_LIST(RUK_STATUS, RUK_OTHER, RUK_TEXT)
#undef RUK_STATUS
#undef RUK_OTHER
#undef RUK_TEXT
};

// The text of a status, mostly "name: sentence"; an unknown code has the text of
// rukStsUnknownStatusCodeErr.
const char* ruk_get_status_string(ruk_status code);
