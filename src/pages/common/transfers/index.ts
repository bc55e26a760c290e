export { computerOf, shownIn } from './computerOf'
export { bringAttachments, localPathOf, saveHostFile, saveRemoteFile } from './remoteFiles'
