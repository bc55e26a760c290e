/*
 * Draws the bar above the changes: the menu of sources, controls for the view, and a menu with
 * further settings. View settings are read from the shared reviewPreferences and written with
 * changePreferences, and the store then renders the bar again. The source, the expansion,
 * refreshing and joining branches belong to the parent and go through its callbacks.
 */
import {
  ChevronDown,
  ChevronsDownUp,
  ChevronsUpDown,
  Ellipsis,
  FolderTree,
  GitBranch,
  GitCommitHorizontal,
  History,
  PencilLine,
  RefreshCw,
} from 'lucide-react'
import type { ReviewSource } from '../../../common/openReview'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { IconButton, type IconButtonProps } from '../../../ui/IconButton'
import { Menu, type MenuEntry } from '../../../ui/Menu'
import { SegmentedControl } from '../../../ui/SegmentedControl'
import { useStore } from '../../../ui/useStore'
import { changePreferences, reviewPreferences } from '../preferences'
import styles from './toolbar.module.css'

/**
 * Gives both the menu entries and the segmented control their order; each mode is also the last
 * part of its text key.
 */
const VIEW_MODES = ['unified', 'split'] as const

/**
 * Names what a click would do next. With 'disabled' the control stays visible but does nothing.
 */
export type DiffExpansion = 'expand' | 'collapse' | 'disabled'

interface ToolbarProps {
  readonly source: ReviewSource
  /** How many files are uncommitted, once that is known. */
  readonly uncommitted: number | null
  readonly onShow: (source: ReviewSource) => void
  /** Null without any files. */
  readonly expansion: DiffExpansion | null
  /**
   * Not called from the button or the menu entry while the expansion is 'disabled'.
   */
  readonly onExpansion: () => void
  /** Undefined without a repository. */
  readonly onJoinBranches: (() => void) | undefined
  /**
   * Only sets the refresh icon turning; the button can still be pressed meanwhile.
   */
  readonly isReading: boolean
  readonly onRefresh: () => void
  /**
   * Without room the tree button goes, but its menu entry stays and says that the tree is hidden
   * for now.
   */
  readonly hasRoomForTree: boolean
  readonly hasRoomForSplit: boolean
}

/** What is shown, and how. In a narrow panel most of it is in the menu alone. */
export function Toolbar(props: ToolbarProps) {
  const { source, onShow, expansion, onExpansion, isReading, onRefresh, hasRoomForTree, hasRoomForSplit } = props
  const { onJoinBranches } = props
  const t = useText()
  const preferences = useStore(reviewPreferences)
  const { viewMode, wrapsLines, ignoreWhitespace, showsTree, showsDocuments } = preferences
  // Each entry names a kind without a particular base, commit or turn, so a switch of kind starts
  // with none picked. The last value is a count shown beside the label; null shows none, while 0
  // is shown.
  const sources: readonly (readonly [ReviewSource, React.ReactNode, number | null])[] = [
    [{ kind: 'working-tree' }, <PencilLine key="icon" size={14} />, props.uncommitted],
    [{ kind: 'turns', changeSetIds: [] }, <History key="icon" size={14} />, null],
    [{ kind: 'branch', baseRef: null }, <GitBranch key="icon" size={14} />, null],
    [{ kind: 'commit', commitOid: null }, <GitCommitHorizontal key="icon" size={14} />, null],
  ]
  // The preference and the room are separate: with showsTree on and no room, the key is
  // 'temporarilyHidden', and the preference is kept for when the panel grows.
  const treeKey = !showsTree ? 'show' : hasRoomForTree ? 'hide' : 'temporarilyHidden'
  const treeLabel = t(`rightSidebar.review.fileTree.${treeKey}`)
  // Stays null without any files, which drops both the button and the menu entry.
  const expansionLabel = expansion && t(`rightSidebar.review.diffExpansion.${expansion}`)
  // Flips the preference, whatever the room; the button and the menu entry share it.
  const toggleTree = () => changePreferences({ showsTree: !showsTree })
  const refreshLabel = t('rightSidebar.review.refreshGitData')
  // Repeats the view mode, tree, expansion and refresh controls of the bar, since some of them are
  // not drawn in a narrow panel. Wrapping, whitespace and rendered documents can be set only here.
  const more: readonly MenuEntry[] = [
    { kind: 'heading', label: t('rightSidebar.review.viewMode.aria') },
    ...VIEW_MODES.map((mode) => ({
      label: t(`rightSidebar.review.viewMode.${mode}`),
      checked: viewMode === mode,
      onSelect: () => changePreferences({ viewMode: mode }),
    })),
    { kind: 'separator' },
    {
      label: t('rightSidebar.review.moreMenu.wrap'),
      checked: wrapsLines,
      onSelect: () => changePreferences({ wrapsLines: !wrapsLines }),
    },
    {
      label: t('rightSidebar.review.moreMenu.ignoreWhitespace'),
      checked: ignoreWhitespace,
      onSelect: () => changePreferences({ ignoreWhitespace: !ignoreWhitespace }),
    },
    { kind: 'separator' },
    {
      label: t(`rightSidebar.review.moreMenu.richPreview${showsDocuments ? 'Disable' : 'Enable'}`),
      // This entry has no check mark; its label changes between enabling and disabling instead.
      onSelect: () => changePreferences({ showsDocuments: !showsDocuments }),
    },
    { label: treeLabel, onSelect: toggleTree },
    ...(expansionLabel ? [{ label: expansionLabel, disabled: expansion === 'disabled', onSelect: onExpansion }] : []),
    { label: refreshLabel, onSelect: onRefresh },
    ...(onJoinBranches
      ? [{ kind: 'separator' } as const, { label: t('joinBranches.menu'), onSelect: onJoinBranches }]
      : []),
  ]
  return (
    <div className={styles.toolbar}>
      <Menu
        entries={sources.map(([choice, icon, count]) => ({
          label: t(`rightSidebar.review.sources.${choice.kind}`),
          icon,
          checked: choice.kind === source.kind,
          ...(count !== null && { shortcut: String(count) }),
          onSelect: () => {
            // Choosing the current kind again does nothing. Otherwise it would replace, say, a
            // picked commit with { commitOid: null }.
            if (choice.kind !== source.kind) onShow(choice)
          },
        }))}
      >
        <button
          type="button"
          className={styles.source}
          aria-label={t('rightSidebar.review.sourceLabel', {
            source: t(`rightSidebar.review.sources.${source.kind}`),
          })}
        >
          <span className={styles.sourceName}>{t(`rightSidebar.review.sources.${source.kind}`)}</span>
          <ChevronDown size={14} />
        </button>
      </Menu>
      <span className={styles.space} />
      <span className={styles.roomy}>
        {hasRoomForSplit && (
          <SegmentedControl
            aria-label={t('rightSidebar.review.viewMode.aria')}
            value={viewMode}
            options={VIEW_MODES.map((mode) => ({ value: mode, label: t(`rightSidebar.review.viewMode.${mode}`) }))}
            onValueChange={(mode) => changePreferences({ viewMode: mode })}
          />
        )}
        {hasRoomForTree && (
          <NamedButton
            label={treeLabel}
            icon={<FolderTree size={15} />}
            aria-pressed={showsTree}
            onClick={toggleTree}
          />
        )}
      </span>
      {expansionLabel && (
        <NamedButton
          label={expansionLabel}
          word={t(`rightSidebar.review.diffExpansion.${expansion === 'collapse' ? 'collapse' : 'expand'}`)}
          icon={expansion === 'collapse' ? <ChevronsDownUp size={15} /> : <ChevronsUpDown size={15} />}
          aria-disabled={expansion === 'disabled' || undefined}
          onClick={() => expansion !== 'disabled' && onExpansion()}
        />
      )}
      <NamedButton
        label={refreshLabel}
        icon={<RefreshCw size={15} className={classNames(isReading && styles.turning)} />}
        onClick={onRefresh}
      />
      <Menu align="end" entries={more}>
        <IconButton label={t('rightSidebar.review.moreMenu.label')} icon={<Ellipsis size={16} />} />
      </Menu>
    </div>
  )
}

/**
 * Takes all that an IconButton takes; the label remains the button's name even where a shorter
 * word is drawn.
 */
interface NamedButtonProps extends IconButtonProps {
  /** What stands on it, where that is shorter than its name. */
  readonly word?: string
}

/** Where the panel has room, words stand beside the icon. */
function NamedButton({ icon, word, ...props }: NamedButtonProps) {
  // The word is passed inside the icon, so the button itself needs no notion of it. Without a word
  // the label is drawn, as for the tree and refresh buttons.
  return (
    <IconButton
      {...props}
      className={styles.named}
      icon={
        <>
          {icon}
          <span className={styles.word}>{word ?? props.label}</span>
        </>
      }
    />
  )
}
