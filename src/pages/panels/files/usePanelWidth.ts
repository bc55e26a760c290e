import { type RefObject, useState } from 'react'
import { DEFAULT_TREE_WIDTH, memoryOf, remember } from './panelMemory'

const MIN_TREE_WIDTH = 180
/** What the file beside the tree keeps. */
const MIN_BODY_WIDTH = 280

/** How wide the tree beside an open file is; each session keeps its own. */
export function usePanelWidth(sessionId: string, panel: RefObject<HTMLElement | null>) {
  const [width, setWidth] = useState(() => memoryOf(sessionId).treeWidth ?? DEFAULT_TREE_WIDTH)
  const room = () => panel.current?.clientWidth ?? 0
  const limit = (wanted: number) => Math.max(MIN_TREE_WIDTH, Math.min(wanted, room() - MIN_BODY_WIDTH))
  return {
    width,
    share: () => 100 - (100 * width) / Math.max(room(), width),
    /** The tree stands at the right: to the left means wider. */
    move: (pixels: number) => setWidth((present) => limit(present - pixels)),
    keep: () => remember(sessionId, { treeWidth: width }),
    reset: () => {
      setWidth(DEFAULT_TREE_WIDTH)
      remember(sessionId, { treeWidth: DEFAULT_TREE_WIDTH })
    },
  }
}
