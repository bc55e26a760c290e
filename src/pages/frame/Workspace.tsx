import { transferSplitFraction } from '@marnu/maker-shared/layoutOperations'
import {
  CHAT_PANE_MIN_WIDTH,
  DEFAULT_PANE_MIN_WIDTH,
  type LayoutNode,
  type SplitNode,
} from '@marnu/maker-shared/workspaceLayout'
import { Fragment, type ReactNode, useEffect, useLayoutEffect, useRef } from 'react'
import { areShortcutsBlocked } from '../common/shortcuts'
import { useText } from '../texts'
import { classNames } from '../ui/classNames'
import { SplitHandle } from '../ui/SplitHandle'
import { useStore } from '../ui/useStore'
import {
  type IsPanelVisible,
  isVisible,
  minimumWidth,
  moveRootHandle,
  panelWidthStyles,
  visibleRootShares,
  withChatMinimum,
} from './panelWidths'
import { useSize } from './panes/useSize'
import type { Size } from './sessionSplitGeometry'
import styles from './Workspace.module.css'
import { workspaceLayout } from './workspaceLayoutStore'

interface WorkspaceProps {
  readonly isPanelVisible: IsPanelVisible
  /** What each kind of panel shows. */
  readonly panels: Readonly<Record<string, ReactNode>>
  /** What those are called that aren't the sidebar. */
  readonly names: Readonly<Record<string, string>>
  /** What the conversations that stand side by side in this room need. */
  readonly chatMinWidthIn: (room: Size) => number
  readonly onResize: (size: Size) => void
  /** What stands beside the conversations takes their room for a while. */
  readonly isCovered: boolean
  /** Who goes on in a conversation that something lies over is done with that. */
  readonly onUncover: () => void
}

/** Whether the conversations fit side by side must not hang on a fraction of a pixel. */
const ROUNDING = 1

/** The panes of the window's layout, side by side, with handles between them. */
export function Workspace(props: WorkspaceProps) {
  const { isPanelVisible, panels, names, chatMinWidthIn, onResize, isCovered, onUncover } = props
  const t = useText()
  const stored = useStore(workspaceLayout)
  const container = useRef<HTMLDivElement>(null)
  const size = useSize(container)
  useLayoutEffect(() => onResize(size), [size, onResize])
  const chatMinWidth = Math.max(CHAT_PANE_MIN_WIDTH, chatMinWidthIn(size) + ROUNDING)
  const layout = withChatMinimum(stored, chatMinWidth)
  const shares = visibleRootShares(layout, isPanelVisible)
  const { panelWidths, splitWidths } = panelWidthStyles(layout, {}, isPanelVisible)

  const move = (index: number, pixels: number) => {
    const width = container.current?.clientWidth ?? 0
    const moved = moveRootHandle(layout, width, index, pixels, isPanelVisible)
    workspaceLayout.preview(withChatMinimum(moved, CHAT_PANE_MIN_WIDTH))
  }
  const widthOf = (node: LayoutNode) => (node.type === 'pane' ? panelWidths[node.panelKind] : splitWidths[node.id])
  const beside = shares.filter(({ child }) => widthOf(child.node)).map(({ child }) => child.node)
  const besideMinWidth = beside.reduce((sum, node) => sum + minimumWidth(node, isPanelVisible), 0)
  // Where a conversation would get too narrow, what stands beside it lies over it.
  const isTight = size.width < chatMinWidth + Math.max(besideMinWidth, DEFAULT_PANE_MIN_WIDTH)
  const isOver = isTight && shares.some(({ child }) => widthOf(child.node))
  useEscapeWhile(isOver, () => {
    container.current?.querySelector<HTMLElement>('main [role="textbox"]')?.focus()
    onUncover()
  })

  return (
    <div
      ref={container}
      className={styles.workspace}
      data-tight={isTight || undefined}
      data-covered={isCovered || undefined}
    >
      {shares.length === 0 && <Pane node={layout.content} panels={panels} isPanelVisible={isPanelVisible} />}
      {shares.map(({ child: { node }, share }, index) => (
        <Pane
          key={node.id}
          node={node}
          panels={panels}
          isPanelVisible={isPanelVisible}
          width={widthOf(node)}
          // One panel leaves the conversations their room by its own width, several have to share.
          minWidth={beside.length > 1 && !isTight && !widthOf(node) ? chatMinWidth : undefined}
          name={node.type === 'pane' ? names[node.panelKind] : undefined}
          isCovered={isCovered && !widthOf(node)}
          onUncover={isOver ? onUncover : undefined}
        >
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
        </Pane>
      ))}
    </div>
  )
}

/** Wherever the focus is. What has a use of its own for the key comes first, but for the composer, where it stops the agent. */
function useEscapeWhile(isOver: boolean, handler: () => void): void {
  const latest = useRef(handler)
  latest.current = handler
  useEffect(() => {
    if (!isOver) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || areShortcutsBlocked()) return
      event.preventDefault()
      latest.current()
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [isOver])
}

interface PaneProps extends Pick<WorkspaceProps, 'isPanelVisible' | 'panels'> {
  readonly node: LayoutNode
  /** Without a width the pane takes what is left. */
  readonly width?: string
  readonly minWidth?: number | undefined
  /** Of one that stands beside the conversations and isn't the sidebar. */
  readonly name?: string | undefined
  readonly grow?: number
  readonly isCovered?: boolean
  readonly onUncover?: (() => void) | undefined
  /** The handle at its edge. */
  readonly children?: ReactNode
}

function Pane(props: PaneProps) {
  const {
    node,
    panels,
    isPanelVisible,
    width,
    minWidth,
    name,
    grow = 1,
    isCovered = false,
    onUncover,
    children,
  } = props
  const t = useText()
  const style = width ? { flex: `0 1 ${width}` } : { flex: `${grow} 1 0`, minWidth }
  const content = (
    <>
      {children}
      {node.type === 'pane' ? (
        panels[node.panelKind]
      ) : (
        <InnerSplit split={node} panels={panels} isPanelVisible={isPanelVisible} />
      )}
    </>
  )
  if (!width) {
    return (
      <div className={styles.pane} style={style} inert={isCovered} onPointerDown={onUncover}>
        {content}
      </div>
    )
  }
  return (
    <aside
      aria-label={name ?? t('rightSidebar.label')}
      className={classNames(styles.pane, styles.beside)}
      style={style}
    >
      {content}
    </aside>
  )
}

/** A split inside the root: its children share the room by their fractions. */
function InnerSplit({ split, panels, isPanelVisible }: Omit<PaneProps, 'node'> & { readonly split: SplitNode }) {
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
