/** Answers true when it shows the file. */
type ShowFile = (path: string, line?: number) => boolean

const panels = new Set<ShowFile>()

/** A panel in sight takes the files of its project that something else wants to open. */
export function takeRequestedFiles(show: ShowFile): () => void {
  panels.add(show)
  return () => panels.delete(show)
}

/** Shows a file of this computer beside the conversation. False when no panel there has it. */
export const showInFilePanel: ShowFile = (path, line) => [...panels].some((show) => show(path, line))
