export type * from './generation/types'
export type { MediaFiles } from './mediaStore'
