/*
 * Leads an import through two steps: a text is read into a preview by the host, and the preview is
 * confirmed by its id. Whether a preview is there decides what the dialog shows: without one the
 * text field, with one the changes and the button that applies them. A link given from outside
 * skips the field and is read on mount. The text is kept behind the preview, because choosing
 * another target or meeting an outdated preview means reading it again.
 */
import type { ProviderImportPreview } from '@marnu/maker-shared/channels'
import { type ClipboardEvent, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../../host'
import { extractIpcError } from '../../../ipcError'
import { describeFailure, type Translate, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { TextArea } from '../../../ui/Field'
import { useDialogExit } from '../../../ui/useDialogExit'
import { useReading } from '../../../ui/useReading'
import providerStyles from '../providers.module.css'
import { ImportPreview } from './ImportPreview'

interface ImportDialogProps {
  /** Was opened outside the app; it stands for what would be pasted. */
  readonly link: string | null
  readonly onClosed: () => void
  readonly onImported: (provider: { readonly id: string; readonly name: string }, action: Action) => void
}

type Action = ProviderImportPreview['action']

interface Problem {
  readonly text: string
  readonly detail?: string
}

/** Takes a link or a text, shows what it would change, and changes that once the user agrees. */
export function ImportDialog({ link, onClosed, onImported }: ImportDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [text, setText] = useState('')
  const [preview, setPreview] = useState<ProviderImportPreview>()
  const [problem, setProblem] = useState<Problem>()
  const [busy, setBusy] = useState(false)
  const confirmButton = useRef<HTMLButtonElement>(null)
  const reading = useReading(preview)
  // The effect below follows the action and not the preview, so choosing another target moves the
  // focus only if the action changes with it, for instance from creating a provider to adding a
  // key.
  const action = preview?.action
  // The field that had the focus is gone.
  useEffect(() => {
    if (action) confirmButton.current?.focus()
  }, [action])

  // Tells whether the text could be read and doesn't reject when the host refuses, so callers need
  // no catch. A failure also removes the preview, which brings the field back with the problem
  // under it. The target is left out on a first reading; null asks for a new provider.
  const read = async (source: string, target?: string | null): Promise<boolean> => {
    setBusy(true)
    try {
      setPreview(await hostBridge.providerImport.preview(source, target))
      setProblem(undefined)
      return true
    } catch (failure) {
      setPreview(undefined)
      setProblem(readingProblem(t, failure))
      return false
    } finally {
      setBusy(false)
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: each link has a dialog of its own.
  useEffect(() => {
    // No field ever shows it.
    if (link) void read(link).then((isRead) => isRead && setText(link))
  }, [])
  /** What is pasted holds a key, so it gives way to the preview at once. */
  const paste = (event: ClipboardEvent) => {
    // Only a paste into an empty field is read at once; with text already there, it is an ordinary
    // edit that waits for the button.
    if (text) return
    const pasted = event.clipboardData.getData('text')
    // The browser would otherwise insert the pasted text as well.
    event.preventDefault()
    setText(pasted)
    void read(pasted)
  }
  const confirm = async () => {
    if (!preview) return
    setBusy(true)
    try {
      const imported = await hostBridge.providerImport.confirm(preview.previewId)
      // The parent hears of the import through the callback of the closing, first that the dialog
      // is closed and then what was imported.
      exit.close(() => {
        onClosed()
        onImported(imported, preview.action)
      })
    } catch (failure) {
      // The host no longer accepts this preview. The same text is read again for a new one, and
      // the user has to confirm that.
      const isOutdated = extractIpcError(failure)?.code === 'PRECONDITION_FAILED'
      // The message comes after the reading, since a successful one clears the problem. If it
      // fails, its own problem is the one that stays.
      if (!isOutdated) setProblem({ text: describeFailure(failure) })
      else if (await read(text)) setProblem({ text: t('settings.providers.import.changed') })
    } finally {
      setBusy(false)
    }
  }
  const startOver = () => {
    setPreview(undefined)
    setProblem(undefined)
    // An emptied field doesn't show the pasted key again, and the next paste is read at once,
    // which needs an empty text.
    setText('')
  }
  return (
    <Dialog
      exit={exit}
      title={t('settings.providers.import.title')}
      width={480}
      reading={reading}
      onDismissed={onClosed}
      actions={
        preview ? (
          <>
            <Button variant="quiet" className={providerStyles.first} onClick={startOver}>
              {t('settings.providers.import.back')}
            </Button>
            <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
            <Button ref={confirmButton} variant="primary" busy={busy} reading={reading} onClick={confirm}>
              {t(`settings.providers.import.confirm.${preview.action}`)}
            </Button>
          </>
        ) : (
          <>
            <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
            <Button variant="primary" busy={busy} disabled={!text.trim()} onClick={() => read(text)}>
              {t('settings.providers.import.read')}
            </Button>
          </>
        )
      }
    >
      {preview ? (
        <ImportPreview preview={preview} onTarget={(target) => void read(text, target)} />
      ) : (
        <TextArea
          label={t('settings.providers.import.text')}
          hint={t('settings.providers.import.textHint')}
          error={problem?.text}
          autoFocus
          spellCheck={false}
          value={text}
          onPaste={paste}
          onValueChange={(next) => {
            setText(next)
            // The problem was about the text before this edit.
            setProblem(undefined)
          }}
        />
      )}
      {preview && problem && (
        <p role="alert" className={providerStyles.error}>
          {problem.text}
        </p>
      )}
      {problem?.detail && (
        <details className={providerStyles.details}>
          <summary>{t('settings.providers.import.detail')}</summary>
          <p data-selectable>{problem.detail}</p>
        </details>
      )}
    </Dialog>
  )
}

/** The host says exactly what is wrong, for whoever wrote the text; the user is told what to do. */
function readingProblem(t: Translate, failure: unknown): Problem {
  const error = extractIpcError(failure)
  // Only a failure that came as an error of the host has a detail to unfold. A text for another
  // address is explained without it.
  const detail = error ? { detail: error.message } : {}
  if (error?.code === 'INVALID_PARAMS') return { text: t('settings.providers.import.unreadable'), ...detail }
  if (error?.code === 'ALREADY_EXISTS') return { text: t('settings.providers.import.otherAddress') }
  return { text: describeFailure(failure), ...detail }
}
