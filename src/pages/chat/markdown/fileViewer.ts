import { createHook } from '@marnu/maker-shared/hook'
import { Store } from '../../stores/Store'
import { classifyLinkTarget, type PathLocation, showInFolder } from './links'

export interface ShownFile {
  readonly path: string
  readonly line?: number
}

class FileViewerStore extends Store<ShownFile | null> {
  readonly show = (file: ShownFile | null) => this.replace(file)
}

/** The file that the text viewer shows now. */
export const fileViewer = new FileViewerStore(null)

/** Where files open. A panel that shows files beside the chat takes its place here. */
export const openFileHook = createHook(async (path: string, location: PathLocation): Promise<void> => {
  // What can't be shown as text is shown where it lies; nothing that a text names is ever started.
  if (classifyLinkTarget(path) !== 'text-local') return showInFolder(path)
  fileViewer.show({ path, ...(location.line && { line: location.line }) })
})

export const openFile = openFileHook.call
