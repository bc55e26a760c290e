import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import type { QueuedFile } from '@marnu/maker-shared/inputQueue'
import type { Shell } from '../../../shell/types'
import type { InputCoordinator, InputRecords, SessionHost } from '../../engine'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { HostText, Logger } from '../../foundation/types'
import type { RepositoryWorker } from '../review'

export interface ReviewRunsOptions {
  readonly userDataDir: string
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly host: Pick<SessionHost, 'createSession' | 'closeSession'>
  readonly coordinator: Pick<InputCoordinator, 'ensureQueueRestored' | 'getProjection' | 'enqueue' | 'whenStored'>
  readonly records: Pick<InputRecords, 'readCreateOptions'>
  readonly shell: {
    readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox'>
    readonly startHelper: Shell['startHelper']
  }
  readonly text: HostText
  /** Reads what has changed. Ends with the reviews. */
  readonly worker: RepositoryWorker
  /** Then sessions close by themselves, and the next start tells what was broken off. */
  readonly isShuttingDown: () => boolean
  /** What the last turn of a session changed, for folders without git. */
  readonly readLastChanges?: (sessionId: string) => Promise<readonly ReviewFileDiff[]>
  readonly logger?: Logger
}

export interface ReviewRequest {
  /** What the user wants looked at above all. */
  readonly focus?: string
  readonly files?: readonly QueuedFile[]
}

/** Reviews of what sessions have done, each by a second agent that knows nothing of the work and can only read. */
export interface ReviewRuns {
  /** Its card in the session tells all else, also why a review did not begin. */
  startReviewRun(sessionId: string, request?: ReviewRequest): Promise<{ readonly runId: string }>
  /** False when none runs. */
  stop(sessionId: string, reason?: 'stopped' | 'session-closed'): boolean
  /** Ends what an earlier run of the app, or an earlier stay of the owner, has left open. */
  recover(): Promise<void>
  /** What still runs is broken off. */
  dispose(): Promise<void>
}
