/*
 * Reports file drags over the canvas to the page as 'files' messages, with the place in the page's
 * own measure. Enter, over and leave are told at once, while a drop first has to ask the host for
 * the path of each file. The listeners live until the given signal aborts.
 */
import type { DraggedFiles } from '@marnu/maker-shared/webBrowserView'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { modifiersOf } from './keys'
import type { PageLink } from './PageLink'

/** Files that are dropped on the page are for the page, and not for the conversation beside it. */
export function watchFileDrag(canvas: HTMLCanvasElement, zoom: () => number, link: PageLink, signal: AbortSignal) {
  // Screen distances are divided by the zoom: with the canvas at left 100, a pointer at 300 and a
  // zoom of 2, x is (300 - 100) / 2 = 100.
  const tell = (step: DraggedFiles['step'], event: DragEvent, paths: readonly string[] = []) => {
    const { left, top } = canvas.getBoundingClientRect()
    const [x, y] = [(event.clientX - left) / zoom(), (event.clientY - top) / zoom()]
    const count = [...(event.dataTransfer?.items ?? [])].filter(({ kind }) => kind === 'file').length
    link.send({ type: 'files', step, x, y, modifiers: modifiersOf(event), count, paths })
  }
  const on = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', take: (event: DragEvent) => void) => {
    const onDrag = (event: DragEvent) => {
      // Drags without files, such as marked text, keep their usual handling.
      if (!event.dataTransfer?.types.includes('Files')) return
      // A browser permits a drop only where dragover has been prevented.
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer.dropEffect = 'copy'
      take(event)
    }
    canvas.addEventListener(type, onDrag, { signal })
  }
  on('dragenter', (event) => tell('dragEnter', event))
  on('dragover', (event) => tell('dragOver', event))
  on('dragleave', (event) => tell('dragCancel', event))
  on('drop', async (event) => {
    // The event forgets its files as soon as this turn is over.
    const found = await Promise.all([...(event.dataTransfer?.files ?? [])].map(pathOf))
    const paths = found.filter((path) => path !== undefined)
    // With no usable path the page hears dragCancel, so that its drag still ends. Of three files
    // with two paths, the two are dropped and the warning tells of the rest.
    tell(paths.length ? 'drop' : 'dragCancel', event, paths)
    if (paths.length < found.length) notices.warning(translate('composer.attach.noFile'))
  })
}

/**
 * A rejected lookup becomes undefined, so one file without a path does not make Promise.all lose
 * the others.
 */
const pathOf = (file: File): Promise<string | undefined> => hostBridge.getFilePath(file).catch(() => undefined)
