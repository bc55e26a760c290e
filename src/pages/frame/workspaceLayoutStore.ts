import { coerceLayout, type WorkspaceLayout } from '@marnu/maker-shared/workspaceLayout'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'

const log = createPageLogger('renderer/layout')

/** The panes of this window; the host keeps them. */
class WorkspaceLayoutStore extends Store<WorkspaceLayout> {
  /** What the host has accepted. */
  #saved: WorkspaceLayout

  constructor() {
    super(coerceLayout(hostBridge.layout.get().layout).layout)
    this.#saved = this.getSnapshot()
  }

  /** Shows a layout without storing it, as while a handle is dragged. */
  readonly preview = (layout: WorkspaceLayout): void => this.replace(layout)

  readonly save = async (): Promise<void> => {
    const layout = this.getSnapshot()
    if (layout === this.#saved) return
    try {
      await hostBridge.layout.set(layout)
      this.#saved = layout
    } catch (failure) {
      log.warn('layout not stored', failure)
      if (this.getSnapshot() === layout) this.replace(this.#saved)
    }
  }

  readonly reset = async (): Promise<void> => {
    try {
      const { layout } = await hostBridge.layout.reset()
      this.#saved = layout
      this.replace(layout)
    } catch (failure) {
      log.warn('layout not reset', failure)
    }
  }
}

export const workspaceLayout = new WorkspaceLayoutStore()
