/*
 * Reads a session file, asks for its password if it needs one, shows what it holds and opens it as
 * a session on request. OpenSessionFile first looks at the file without a password; the answer
 * leads to the preview, to PasswordQuestion or to an error notice. A successful unlock leads to
 * the same preview. The password that worked travels with the preview in OpenedFile, because
 * opening needs it again.
 */
import type { SessionFilePreview } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { FolderMenu } from '../../chat/newSession/views'
import { AGENT_NAMES } from '../../common/agentNames'
import { sessionPath } from '../../common/places'
import { FileProgress } from '../../common/sessionFiles/FileProgress'
import styles from '../../common/sessionFiles/sessionFiles.module.css'
import { useRecentFolders } from '../../common/useRecentFolders'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { currentLocale, describeFailure, translate, useText } from '../../texts'
import { TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { type NoticeHandle, notices } from '../../ui/notices'
import { useImportModels } from './useImportModels'

const { sessionShare } = hostBridge.localDb
/** What takes no longer says nothing of it. */
const QUICK_MS = 500

interface OpenSessionFileProps {
  readonly path: string
  readonly onClosed: () => void
}

/** Shows what a file holds before anything of it is stored. One that can't be read says why and is gone. */
export function OpenSessionFile({ path, onClosed }: OpenSessionFileProps) {
  // These states belong to one path and are not reset here. SessionFileDialog uses the path as
  // key, so another file gets a new component.
  const [opened, setOpened] = useState<OpenedFile>()
  // Holds the unlocked file until the question has closed. Setting opened at once would replace
  // the question while its dialog is still saving.
  const unlocked = useRef<OpenedFile>(undefined)
  const [isSealed, setSealed] = useState(false)
  // Depends on onClosed, so the caller must pass the same function on each render; a new one would
  // run the effect again and read the file again.
  useEffect(() => {
    // The reading itself is not stopped by the cleanup. Its answer may come later, and this flag
    // keeps it from changing state or closing a dialog that is no longer its own.
    let isGone = false
    let notice: NoticeHandle | undefined
    const timer = setTimeout(() => {
      notice = notices.loading(translate('sessionFiles.reading'))
    }, QUICK_MS)
    // Covers both cases: before 500 ms the timer is cleared and no notice ever appears, after that
    // the notice is there and is dismissed.
    const settle = () => {
      clearTimeout(timer)
      notice?.dismiss()
    }
    sessionShare.look({ path, password: null }).then(
      (preview) => {
        settle()
        if (!isGone) setOpened({ password: null, preview })
      },
      (failure) => {
        settle()
        if (isGone) return
        // A missing password is no failure here. The file stays open and the question is rendered
        // instead of an error.
        if (extractIpcError(failure)?.code === 'SHARE_PASSWORD_REQUIRED') return setSealed(true)
        notices.error(`${baseName(path)}: ${describeFailure(failure)}`)
        onClosed()
      },
    )
    return () => {
      isGone = true
      settle()
    }
  }, [path, onClosed])
  if (opened) return <Preview path={path} {...opened} onClosed={onClosed} />
  const unlock = async (password: string) => {
    // If the look is rejected, as with a wrong password, the assignment never happens. The
    // rejection goes on to the form, which shows it at the password field.
    unlocked.current = { password, preview: await sessionShare.look({ path, password }) }
  }
  // The question's onClosed does not say why it closed. A filled ref means it was unlocked and the
  // preview follows; otherwise the user gave up, and the whole task is closed.
  const goOn = () => (unlocked.current ? setOpened(unlocked.current) : onClosed())
  return isSealed && <PasswordQuestion name={baseName(path)} onPassword={unlock} onClosed={goOn} />
}

interface OpenedFile {
  readonly password: string | null
  readonly preview: SessionFilePreview
}

interface PasswordQuestionProps {
  readonly name: string
  readonly onPassword: (password: string) => Promise<void>
  readonly onClosed: () => void
}

/**
 * An empty password is caught by check and never reaches the host. Failures of the host are all
 * shown at the one field there is.
 */
function PasswordQuestion({ name, onPassword, onClosed }: PasswordQuestionProps) {
  const t = useText()
  const [password, setPassword] = useState('')
  const [problems, setProblems] = useState<FormProblems<'password'>>({})
  return (
    <FormDialog
      title={t('sessionFiles.sealed', { name })}
      width={420}
      cancelText={t('ui.cancel')}
      saveText={t('sessionFiles.unlock')}
      problems={problems}
      onProblems={setProblems}
      check={() => (password ? {} : { password: t('ipcError.SHARE_PASSWORD_REQUIRED') })}
      save={() => onPassword(password)}
      explain={(failure) => ({ password: describeFailure(failure) })}
      onClosed={onClosed}
    >
      <TextField
        type="password"
        label={t('sessionFiles.password')}
        error={problems.password}
        value={password}
        onValueChange={setPassword}
      />
    </FormDialog>
  )
}

function Preview({ path, password, preview, onClosed }: OpenSessionFileProps & OpenedFile) {
  const t = useText()
  const navigate = useNavigate()
  const models = useImportModels()
  // Empty until the recent folders are there. The suggested folder is worked out on each render,
  // so it appears as soon as the list arrives, unless the user has chosen one by then.
  const recent = useRecentFolders() ?? []
  const [chosen, setChosen] = useState<string>()
  const [isMenuOpen, setMenuOpen] = useState(false)
  const [problems, setProblems] = useState<FormProblems<never>>({})
  const [isOpening, setOpening] = useState(false)
  const { fileId, title, agentKind, originalWorkingDir, exportedAt, messageCount, mediaCount, orcaWorkerCount } =
    preview
  // A sessionId in the preview means this session is here already. The dialog then leads to it and
  // offers no folder, as nothing will be opened anew.
  const { sessionId: known, fidelity } = preview
  // A folder that only the file names is no place to work in unasked.
  const folder = chosen ?? (recent.includes(originalWorkingDir) ? originalWorkingDir : '')

  // There is no catch: a failure passes through to the form that called save, and finally only
  // takes the progress away. Navigation follows only on success.
  const open = async () => {
    if (known) return void navigate(sessionPath(known))
    setOpening(true)
    try {
      // Uses the password that the preview was read with, so the user is not asked a second time.
      const { sessionId } = await sessionShare.open({ path, password, fileId, workingDir: folder, models })
      void navigate(sessionPath(sessionId))
    } finally {
      setOpening(false)
    }
  }

  return (
    <FormDialog
      title={t('sessionFiles.openTitle')}
      width={500}
      cancelText={t('ui.cancel')}
      saveText={t(known ? 'sessionFiles.goThere' : 'sessionFiles.open')}
      problems={problems}
      onProblems={setProblems}
      check={() => ({})}
      save={open}
      onClosed={() => {
        // Closing the dialog does not end the host's work by itself, so an opening still under way
        // is cancelled first.
        if (isOpening) void sessionShare.cancel()
        onClosed()
      }}
    >
      <dl className={styles.facts}>
        <Fact name={t('sessionFiles.title')}>{visibleText(title) || t('sessionList.untitled')}</Fact>
        <Fact name={t('sessionFiles.agent')}>{AGENT_NAMES[agentKind]}</Fact>
        <Fact name={t('sessionFiles.savedAt')}>
          {new Intl.DateTimeFormat(currentLocale(), { dateStyle: 'long', timeStyle: 'short' }).format(exportedAt)}
        </Fact>
        <Fact name={t('sessionFiles.holds')}>
          {[
            t('sessionFiles.messages', { count: messageCount }),
            ...(mediaCount ? [t('sessionFiles.media', { count: mediaCount })] : []),
            ...(orcaWorkerCount ? [t('sessionFiles.workers', { count: orcaWorkerCount })] : []),
          ].join(', ')}
        </Fact>
        {originalWorkingDir && <Fact name={t('sessionFiles.folderThere')}>{visibleText(originalWorkingDir)}</Fact>}
        {!known && (
          <Fact name={t('sessionFiles.folder')}>
            <FolderMenu
              folder={folder}
              recent={recent}
              isOpen={isMenuOpen && !isOpening}
              onOpenChange={setMenuOpen}
              onChoose={setChosen}
            />
          </Fact>
        )}
      </dl>
      <p className={styles.text}>
        {t(known ? 'sessionFiles.known' : fidelity === 'full' ? 'sessionFiles.trust' : 'sessionFiles.trustToldOnly')}
      </p>
      {isOpening && <FileProgress label={t('sessionFiles.opening')} />}
    </FormDialog>
  )
}

const Fact = ({ name, children }: { readonly name: string; readonly children: ReactNode }) => (
  <div className={styles.fact}>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </div>
)
