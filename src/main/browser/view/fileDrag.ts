import path from 'node:path'
import { FILE_DRAG_STEPS } from '@marnu/maker-shared/webBrowserView'
import type { CDPSession } from 'playwright-core'

const MOST_FILES = 1000
/** Stands for a file that the page only hears of so far. */
const UNNAMED = path.resolve('/', 'file')

/** Lets files pass over the page, and gives them to it where they are dropped. */
export async function dragFiles(devtools: CDPSession, said: Readonly<Record<string, unknown>>): Promise<void> {
  const step = FILE_DRAG_STEPS.find((known) => known === said.step)
  if (!step) return
  const paths = Array.isArray(said.paths) ? said.paths.filter((one) => typeof one === 'string') : []
  const count = Math.min(Number(said.count) || 1, MOST_FILES)
  const files = step === 'drop' ? paths : Array<string>(count).fill(UNNAMED)
  await devtools.send('Input.dispatchDragEvent', {
    ...{ type: step, x: Number(said.x), y: Number(said.y), modifiers: Number(said.modifiers) || 0 },
    data: { items: [], files, dragOperationsMask: 1 },
  })
}
