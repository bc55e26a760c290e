/** What the host asks of the process that watches folders. */
export type WatcherRequest = { readonly kind: 'watch' | 'unwatch'; readonly root: string }

export type WatcherReport =
  | { readonly kind: 'watching'; readonly root: string }
  | { readonly kind: 'failed'; readonly root: string; readonly error: string }
  | {
      readonly kind: 'changed'
      readonly root: string
      /** Relative to the root, with slashes. Null: too many to name. */
      readonly folders: readonly string[] | null
    }

/** Where the helper finds the module that watches; without it, it looks for the module by its name. */
export const WATCHER_MODULE_VARIABLE = 'TOVRA_WATCHER_MODULE'
