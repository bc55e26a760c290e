/*
 * Asks the user through whichever way works and reduces the outcome to a button index or a list of
 * paths. A message box tries its page first and a program when that fails; a file dialog tries the
 * portal, then a program, then its page. Along these chains undefined means "could not ask" and
 * leads on, while null or an empty list means "cancelled" and ends the search. The locale is
 * shared by all dialogs and read when one starts, so setLocale affects the next dialog.
 */
import { isRecord } from '@marnu/maker-shared/records'
import type { FileDialog, MessageBox } from '../types'
import type { Buses } from './buses'
import { type FileRequest, fileRequest } from './dialogFiles'
import { filePage, messagePage } from './dialogPage'
import { askWithProgram, choosePathsWithProgram } from './dialogPrograms'
import { dialogWords } from './dialogWords'
import { choosePathsInPortal } from './fileChooserPortal'
import type { Programs } from './programs'
import type { DesktopDeps, DesktopDialogs, DialogPage } from './types'

/** Message boxes are small pages of our own; file dialogs are the desktop's where it has them, else pages too. */
export function createDialogs(deps: DesktopDeps, programs: Programs, buses: Buses): DesktopDialogs {
  let { locale } = deps.facts

  const dress = async () => ({ locale, look: await deps.pageLook() })

  /** Shows the page until it has settled the question, or is closed: then the answer is null. */
  async function showPage<T>(
    page: Omit<DialogPage, 'answer' | 'closed'>,
    host: (settle: (value: T | null) => void) => DialogPage['answer'],
    signal?: AbortSignal,
  ): Promise<T | null> {
    // Ends the page for either reason: an answer, or the abort of the caller's signal. Whichever
    // comes first counts, since settle does nothing after the abort.
    const closing = new AbortController()
    const close = () => closing.abort()
    signal?.addEventListener('abort', close)
    // A signal that was aborted earlier fires no event any more, so it has to be asked.
    if (signal?.aborted) return null
    let result: T | null = null
    const answer = host((value) => {
      if (closing.signal.aborted) return
      result = value
      closing.abort()
    })
    await deps.showDialogPage({ ...page, answer, closed: closing.signal }).catch((error: unknown) => {
      // What goes wrong after the answer doesn't take it back.
      if (!closing.signal.aborted) throw error
    })
    signal?.removeEventListener('abort', close)
    return result
  }

  async function showMessageBox(box: MessageBox): Promise<number> {
    const buttons = box.buttons.length ? box.buttons : [dialogWords(locale).close]
    const closed = box.cancelId ?? 0
    // Guesses the height from 50 characters a line: 120 characters make 3 lines and 180 + 60 = 240
    // pixels. From 19 lines on it stays at 560.
    const lines = Math.ceil((box.message.length + (box.detail?.length ?? 0)) / 50)
    const page = {
      title: box.title || deps.applicationName,
      width: 480,
      height: Math.min(560, 180 + 20 * lines),
      html: messagePage(box, buttons, await dress()),
      parent: box.parent,
    }
    try {
      const host = (settle: (value: number | null) => void) => async (message: unknown) => {
        const { type, index } = isRecord(message) ? message : {}
        if (type === 'cancel') settle(null)
        // An index without a button counts as cancelled, so the caller gets a valid index or its
        // cancelId.
        if (type === 'button' && typeof index === 'number') settle(index in buttons ? index : null)
        return {}
      }
      const answer = await showPage(page, host, box.signal)
      return answer ?? closed
    } catch (error) {
      const answer = await askWithProgram(deps, programs, { ...box, buttons })
      // No program could ask either, so the caller learns why the page failed.
      if (answer === undefined) throw error
      return answer ?? closed
    }
  }

  async function choosePaths(
    kind: FileRequest['kind'],
    dialog: FileDialog,
    multiple = false,
  ): Promise<readonly string[]> {
    const words = dialogWords(locale)
    const title = dialog.title || { file: words.open, directory: words.choose, save: words.save }[kind]
    const request = { ...(await fileRequest(kind, { ...dialog, title }, deps.paths.home)), multiple }
    const fromPortal = await choosePathsInPortal(buses, request)
    // An empty list returns here too: after cancelling, the user must not be met by a second
    // dialog.
    if (fromPortal !== undefined) return fromPortal
    const fromProgram = await choosePathsWithProgram(deps, programs, request)
    if (fromProgram !== undefined) return fromProgram
    const html = filePage(request, words, await dress())
    const page = { title, width: 640, height: 520, html, parent: dialog.parent }
    // Loaded only when a page is really needed.
    const { fileDialogHost } = await import('./fileDialogHost')
    return (await showPage<readonly string[]>(page, (settle) => fileDialogHost(request, settle))) ?? []
  }

  const choosePath = (kind: FileRequest['kind']) => async (dialog: FileDialog) =>
    (await choosePaths(kind, dialog))[0] ?? null

  return {
    showMessageBox,
    openFile: choosePath('file'),
    openFiles: (dialog) => choosePaths('file', dialog, true),
    openDirectory: choosePath('directory'),
    saveFile: choosePath('save'),
    getLocale: () => locale,
    setLocale: (tag) => {
      locale = tag
    },
  }
}
