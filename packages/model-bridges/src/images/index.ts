export { loadImageCodec } from './codec'
export { findImages, IMAGE_OMITTED, withImagesInWords } from './inWords'
export { createImageNormalizationTransform } from './requestTransform'
export { describeImage, type VisionBackend } from './vision/backend'
