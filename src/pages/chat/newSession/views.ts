// What other screens show of the beginning of a session.
export { FolderMenu } from './FolderMenu'
