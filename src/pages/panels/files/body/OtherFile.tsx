/*
 * Shows files that aren't text: pictures, sound, films and 3-D models in the panel, and for the
 * rest an empty state with the file's facts. `FileBody` chooses between `PictureFile` and
 * `BinaryFile` with `isPicture`. Both get their content through `pictureAddressOf`, whose result
 * also serves as the React key, so a changed file is mounted afresh. Actions that need a path on
 * this desktop are left out for sessions on another computer.
 */
import type { EntryInfo } from '@marnu/maker-shared/channels'
import { fileAddress } from '@marnu/maker-shared/fileAddress'
import { FileQuestion, FolderOpen, Globe } from 'lucide-react'
import type { ReactNode } from 'react'
import { isModelFile, ModelView } from '../../../common/models3d/ModelView'
import { MediaPlayer } from '../../../common/pictures/MediaPlayer'
import { mediaKindOf } from '../../../common/pictures/mediaKinds'
import { showInFolder } from '../../../common/showInFolder'
import { computerOf, shownIn } from '../../../common/transfers'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { Picture } from '../../../markdown'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { EmptyState } from '../../../ui/EmptyState'
import { reportFailure } from '../fileFailures'
import { absolutePathOf, nameOf, shownName } from '../filePaths'
import styles from './FileBody.module.css'
import { formatSize, formatTime } from './formats'

interface OtherFileProps {
  readonly sessionId: string
  readonly workdir: string
  readonly info: EntryInfo
}

/**
 * Goes by the ending alone, in either case. `svg` is in this list and the next, since it can be
 * shown here and opened in a browser.
 */
export const isPicture = (path: string): boolean => /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i.test(path)
export const isForBrowser = (path: string): boolean => /\.(?:html?|xhtml|pdf|svg)$/i.test(path)

/** The address under which the page shows or plays a file of a session. It changes with the file, wherever that lies. */
export function pictureAddressOf(sessionId: string, path: string, mtimeMs: number): string {
  // The time goes in twice: behind the first `?` of the file's own address, and at the end of what
  // `shownIn` returns. With a time of 5, an inner `?x` becomes `?version=5&x`, and the whole ends
  // in `&version=5`.
  const version = `version=${mtimeMs}`
  return `${shownIn(sessionId, fileAddress(path).replace('?', `?${version}&`))}&${version}`
}

export function PictureFile({ sessionId, workdir, info }: OtherFileProps) {
  const path = absolutePathOf(workdir, info.relPath)
  const src = pictureAddressOf(sessionId, path, info.mtimeMs)
  // `Picture` gets the path only when the file lies on this computer; otherwise the property is
  // absent.
  const isHere = computerOf(sessionId) === undefined
  return (
    <div className={styles.picture}>
      <Picture key={src} picture={{ src, name: shownName(info.relPath), ...(isHere && { path }) }} maxHeight={2000} />
      <Facts info={info} />
      <p className={styles.path} data-selectable>
        {visibleText(path)}
      </p>
    </div>
  )
}

/** Sound and films play here, and 3-D models turn; what the panel can't show opens with the program that the desktop has for it. */
export function BinaryFile({ sessionId, workdir, info }: OtherFileProps) {
  const t = useText()
  const filePath = absolutePathOf(workdir, info.relPath)
  // Reports a failure under the file's name, since the click handler awaits nothing.
  const attempt = (work: Promise<unknown>) =>
    void work.catch((failure: unknown) => reportFailure(failure, nameOf(info.relPath)))
  // Without a kind the file is no sound or film. Where there is one, it wins over the check for a
  // model.
  const kind = mediaKindOf(info.relPath)
  if (kind || isModelFile(info.relPath)) {
    // Built from the modification time, so after a change on the disk the player or model starts
    // again with the new content.
    const src = pictureAddressOf(sessionId, filePath, info.mtimeMs)
    const name = shownName(info.relPath)
    return (
      <div className={styles.picture}>
        {kind ? (
          <MediaPlayer key={src} kind={kind} src={src} name={name} />
        ) : (
          <ModelView key={src} src={src} name={name} />
        )}
        <Facts info={info} />
      </div>
    )
  }
  // The programs of this desktop find nothing that lies on another computer.
  if (computerOf(sessionId) !== undefined) return <UnshownFile info={info} />
  // Reached only for files of this computer, so `filePath` means something to the browser and the
  // folder view.
  return (
    <UnshownFile
      info={info}
      actions={
        <>
          {isForBrowser(info.relPath) && (
            <Button icon={<Globe size={14} />} onClick={() => attempt(hostBridge.openFileInBrowser(filePath))}>
              {t('ccAgent.workdirBrowse.fileBody.openInBrowser')}
            </Button>
          )}
          <Button icon={<FolderOpen size={14} />} onClick={() => void showInFolder(filePath)}>
            {t('chat.file.showInFolder')}
          </Button>
        </>
      }
    />
  )
}

/**
 * Without `actions` only the facts are shown, as for a file on another computer.
 */
function UnshownFile({ info, actions }: Pick<OtherFileProps, 'info'> & { readonly actions?: ReactNode }) {
  const t = useText()
  return (
    <EmptyState
      icon={<FileQuestion size={24} />}
      title={t('ccAgent.workdirBrowse.unrenderable.title')}
      text={<Facts info={info} />}
      actions={actions}
    />
  )
}

/**
 * The line of name, size and time that pictures, players and unshown files share.
 */
function Facts({ info: { relPath, size, mtimeMs } }: Pick<OtherFileProps, 'info'>) {
  const t = useText()
  return (
    <span className={styles.facts}>
      {shownName(relPath)} · {formatSize(size)} ·{' '}
      {t('ccAgent.workdirBrowse.unrenderable.modifiedAt', { time: formatTime(mtimeMs) })}
    </span>
  )
}
