import { SaveSessionFile } from '../../common/sessionFiles/SaveSessionFile'
import { type SessionFileTask, sessionFiles } from '../../common/sessionFiles/sessionFiles'
import { OpenSessionFile } from './OpenSessionFile'

/** For the session that is being saved as a file, or the file that is being opened. */
export function SessionFileDialog({ task }: { readonly task: SessionFileTask }) {
  return task.kind === 'save' ? (
    <SaveSessionFile key={task.sessionId} {...task} onClosed={sessionFiles.close} />
  ) : (
    <OpenSessionFile key={task.path} path={task.path} onClosed={sessionFiles.close} />
  )
}
