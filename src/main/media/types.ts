export type * from './generation/types'
export type { MediaFiles } from './mediaStore'
export type * from './remote/types'
