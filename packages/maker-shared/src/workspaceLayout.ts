export interface PaneNode {
  readonly type: 'pane'
  readonly id: string
  readonly panelKind: string
  readonly minWidth?: number
  /** Only the sidebar pane has an edge. */
  readonly edge?: 'left'
}

export interface SplitNode {
  readonly type: 'split'
  readonly id: string
  readonly direction: 'row' | 'column'
  readonly children: readonly SplitChild[]
}

export interface SplitChild {
  readonly fraction: number
  readonly node: LayoutNode
}

export type LayoutNode = PaneNode | SplitNode

/** The tree of panes and splits that fills the main window. */
export interface WorkspaceLayout {
  readonly schemaVersion: number
  readonly sidebar: PaneNode
  readonly content: LayoutNode
  readonly float: readonly PaneNode[]
}
