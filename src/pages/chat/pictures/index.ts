export { AnnotationDialog } from './annotation/AnnotationDialog'
export { attachmentAddress } from './attachmentAddress'
export { PlayerDialog } from './PlayerDialog'
export { ShareAnswer } from './share/ShareAnswer'
