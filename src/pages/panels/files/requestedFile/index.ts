import { showInSidebarWindow } from '../../sidebar'

/** Answers true when it shows the file. */
type ShowFile = (path: string, line?: number) => boolean

const panels = new Set<ShowFile>()
let waiting: Parameters<ShowFile> | undefined

/** A panel in sight takes the files of its project that something else wants to open. */
export function takeRequestedFiles(show: ShowFile): () => void {
  panels.add(show)
  if (waiting) show(...waiting)
  waiting = undefined
  return () => panels.delete(show)
}

/** Shows a file of this computer beside the conversation. False when no panel there has it. */
export async function showInFilePanel(path: string, line?: number): Promise<boolean> {
  return [...panels].some((show) => show(path, line)) || showInSidebarWindow.file(path, line)
}

/** For a panel that is about to open: it shows the file as soon as it is there. */
export function requestFile(path: string, line?: number): void {
  waiting = [...panels].some((show) => show(path, line)) ? undefined : [path, line]
}
