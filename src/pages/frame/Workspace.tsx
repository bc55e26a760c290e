import { transferSplitFraction } from '@marnu/maker-shared/layoutOperations'
import type { LayoutNode, SplitNode } from '@marnu/maker-shared/workspaceLayout'
import { Fragment, type ReactNode, useRef } from 'react'
import { useText } from '../texts'
import { classNames } from '../ui/classNames'
import { SplitHandle } from '../ui/SplitHandle'
import { useStore } from '../ui/useStore'
import { type IsPanelVisible, isVisible, moveRootHandle, panelWidthStyles, visibleRootShares } from './panelWidths'
import styles from './Workspace.module.css'
import { workspaceLayout } from './workspaceLayoutStore'

interface WorkspaceProps {
  readonly isPanelVisible: IsPanelVisible
  /** What each kind of panel shows. */
  readonly panels: Readonly<Record<string, ReactNode>>
}

/** The panes of the window's layout, side by side, with handles between them. */
export function Workspace({ isPanelVisible, panels }: WorkspaceProps) {
  const t = useText()
  const layout = useStore(workspaceLayout)
  const container = useRef<HTMLDivElement>(null)
  const shares = visibleRootShares(layout, isPanelVisible)
  const { panelWidths, splitWidths } = panelWidthStyles(layout, {}, isPanelVisible)

  const move = (index: number, pixels: number) => {
    const width = container.current?.clientWidth ?? 0
    workspaceLayout.preview(moveRootHandle(workspaceLayout.getSnapshot(), width, index, pixels, isPanelVisible))
  }
  const widthOf = (node: LayoutNode) => (node.type === 'pane' ? panelWidths[node.panelKind] : splitWidths[node.id])

  return (
    <div ref={container} className={styles.workspace}>
      {shares.length === 0 && <Pane node={layout.content} panels={panels} isPanelVisible={isPanelVisible} />}
      {shares.map(({ child: { node }, share }, index) => (
        <Fragment key={node.id}>
          {index > 0 && (
            <SplitHandle
              className={styles.handle}
              label={t('workspace.resizePanes')}
              value={(1 - share) * 100}
              onMove={(pixels) => move(index, pixels)}
              onMoveEnd={workspaceLayout.save}
              onReset={workspaceLayout.reset}
            />
          )}
          <Pane node={node} panels={panels} isPanelVisible={isPanelVisible} width={widthOf(node)} />
        </Fragment>
      ))}
    </div>
  )
}

interface PaneProps extends WorkspaceProps {
  readonly node: LayoutNode
  /** Without a width the pane takes what is left. */
  readonly width?: string
  readonly grow?: number
}

function Pane({ node, panels, isPanelVisible, width, grow = 1 }: PaneProps) {
  const style = width ? { flex: `0 0 ${width}` } : { flex: `${grow} 1 0` }
  return (
    <div className={classNames(styles.pane, width && styles.beside)} style={style}>
      {node.type === 'pane' ? (
        panels[node.panelKind]
      ) : (
        <InnerSplit split={node} panels={panels} isPanelVisible={isPanelVisible} />
      )}
    </div>
  )
}

/** A split inside the root: its children share the room by their fractions. */
function InnerSplit({ split, panels, isPanelVisible }: WorkspaceProps & { readonly split: SplitNode }) {
  const t = useText()
  const container = useRef<HTMLDivElement>(null)
  const shown = split.children.flatMap((child, index) =>
    isVisible(child.node, isPanelVisible) ? [{ ...child, index }] : [],
  )

  const move = (from: number, to: number, pixels: number) => {
    const size = split.direction === 'row' ? container.current?.clientWidth : container.current?.clientHeight
    if (!size) return
    const result = transferSplitFraction(workspaceLayout.getSnapshot(), split.id, from, to, pixels / size)
    if (result.applied) workspaceLayout.preview(result.layout)
  }

  return (
    <div ref={container} className={styles[split.direction]}>
      {shown.map(({ node, fraction, index }, place) => (
        <Fragment key={node.id}>
          {place > 0 && (
            <SplitHandle
              label={t('workspace.resizePanes')}
              direction={split.direction}
              value={(1 - fraction) * 100}
              onMove={(pixels) => move(index, shown[place - 1]?.index ?? 0, pixels)}
              onMoveEnd={workspaceLayout.save}
            />
          )}
          <Pane node={node} panels={panels} isPanelVisible={isPanelVisible} grow={fraction} />
        </Fragment>
      ))}
    </div>
  )
}
