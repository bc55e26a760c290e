import { Store } from '../../ui/Store'

class ReleaseNotesOpening extends Store<string | null> {
  readonly open = (version: string): void => this.replace(version)
  readonly close = (): void => this.replace(null)
}

/** The version whose notes the window shows over everything. */
export const releaseNotes = new ReleaseNotesOpening(null)
