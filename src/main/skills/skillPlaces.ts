import path from 'node:path'

/** Where the app keeps its skills. */
export interface SkillPlaces {
  /** A folder for each skill of the user. */
  readonly kept: string
  /** Each state of those that come with the app has a folder. */
  readonly builtIn: string
  /** What the app knows of the user's skills beside their files. */
  readonly records: string
  /** What updates have replaced. */
  readonly replaced: string
  /** A folder for each plug-in, with one for each of its skills. */
  readonly ofPlugins: string
  readonly ofPluginRecords: string
  /** What was fetched to be looked at. */
  readonly downloads: string
  /** What Claude Code gets. */
  readonly plugin: string
  readonly activation: string
  readonly lock: string
}

export function skillPlaces(userDataDir: string): SkillPlaces {
  const root = path.join(userDataDir, 'skills')
  return {
    kept: path.join(root, 'kept'),
    builtIn: path.join(root, 'built-in'),
    records: path.join(root, 'records'),
    replaced: path.join(root, 'replaced'),
    ofPlugins: path.join(root, 'of-plugins'),
    ofPluginRecords: path.join(root, 'of-plugins-records'),
    downloads: path.join(root, 'downloads'),
    plugin: path.join(root, 'plugin'),
    activation: path.join(root, 'activation.json'),
    lock: path.join(root, 'changes.lock'),
  }
}
