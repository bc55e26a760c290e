import type { TextKey } from '@marnu/maker-shared/texts'
import { Files, Gauge, GitCompare, type LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'

export interface RightPanel {
  readonly id: string
  readonly title: TextKey
  readonly icon: LucideIcon
  /** Loads the panel when its tab is first opened. */
  readonly load: () => Promise<{ readonly default: ComponentType<{ readonly sessionId: string }> }>
}

/** The tabs that the right sidebar has for the open session, in their order. Without any there is no such sidebar. */
export const RIGHT_PANELS: readonly RightPanel[] = [
  { id: 'review', title: 'rightSidebar.review.title', icon: GitCompare, load: () => import('./panels/review') },
  { id: 'files', title: 'rightSidebar.files', icon: Files, load: () => import('./panels/files') },
  { id: 'resources', title: 'rightSidebar.resourceUsage.title', icon: Gauge, load: () => import('./panels/resources') },
]
