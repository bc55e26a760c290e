export { computerOf, shownIn } from './computerOf'
export { bringAttachments, localPathOf, saveRemoteFile } from './remoteFiles'
