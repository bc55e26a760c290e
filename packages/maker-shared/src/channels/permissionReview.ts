import { request } from './define'

/** Something that agents may do in a folder for good, because the user has said so. */
export interface StandingPermission {
  readonly id: string
  readonly folder: string
  /** Under the name that the question had. */
  readonly toolName: string
  /** The whole command, the file or the site. Missing: every use of the tool. */
  readonly content?: string
}

/** What the app allows agents by itself, because the user has said so once. */
export const permissionReviewChannels = {
  standingPermissions: {
    /** The newest first. */
    list: request<() => readonly StandingPermission[]>('permission-review:list-standing'),
    /** From now on the user is asked again. Answers what is left. */
    takeBack: request<(id: string) => readonly StandingPermission[]>('permission-review:take-back'),
  },
}
