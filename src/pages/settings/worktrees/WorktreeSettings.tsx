/*
 * Puts the savepoint setting above the worktrees, which are grouped by the repository they belong
 * to. useWorktrees supplies the list, the sizes and the function that loads the list again; rows
 * and group buttons call onChanged after their orders, which loads and then looks after the
 * keyboard focus.
 */
import { groupBy } from '@marnu/maker-shared/groupBy'
import { baseName } from '@marnu/maker-shared/paths'
import { GitBranch } from 'lucide-react'
import { useRef } from 'react'
import { useText } from '../../texts'
import { EmptyState } from '../../ui/EmptyState'
import { SettingGroup } from '../../ui/SettingRow'
import { PutAllAway } from './PutAllAway'
import { SavepointSetting } from './SavepointSetting'
import { useWorktrees } from './useWorktrees'
import { WorktreeRow } from './WorktreeRow'

/** What the app does with the files of repositories by itself: savepoints, and worktrees. */
export function WorktreeSettings() {
  return (
    <>
      <SavepointSetting />
      <WorktreesByProject />
    </>
  )
}

/** Every worktree that the app has made. */
function WorktreesByProject() {
  const t = useText()
  const { worktrees, sizes, load } = useWorktrees()
  const page = useRef<HTMLDivElement>(null)
  // Undefined means not loaded yet and draws nothing; an empty list is a real answer and gets the
  // empty state.
  if (!worktrees) return null
  if (!worktrees.length) {
    return (
      <EmptyState
        icon={<GitBranch size={28} />}
        title={t('worktreeSettings.empty')}
        text={t('worktreeSettings.emptyText')}
      />
    )
  }
  /** The button may have gone with its row, and the focus with it. */
  const onChanged = async () => {
    await load()
    // Waits for the next frame, so that React can have removed the row before the focus is looked
    // at.
    requestAnimationFrame(() => {
      // The browser falls back to the body when the focused element is removed. Any other active
      // element means that the user is somewhere, and the focus stays there.
      if (document.activeElement !== document.body) return
      // When the last worktree has gone, this container is gone too, and the tab panel takes the
      // focus.
      const next = page.current?.querySelector<HTMLElement>('button')
      const place = next ?? document.querySelector<HTMLElement>('[role="tabpanel"]')
      place?.focus()
    })
  }
  // Grouped by the whole path, so two repositories with the same folder name stay apart; the hint
  // shows which is which.
  const projects = groupBy(worktrees, ({ baseRepo }) => baseRepo)
  return (
    <div ref={page} style={{ display: 'contents' }}>
      {[...projects].map(([folder, members]) => (
        <SettingGroup
          key={folder}
          title={baseName(folder)}
          hint={folder}
          action={<PutAllAway worktrees={members} onChanged={onChanged} />}
        >
          {members.map((worktree) => (
            <WorktreeRow key={worktree.id} worktree={worktree} size={sizes[worktree.id]} onChanged={onChanged} />
          ))}
        </SettingGroup>
      ))}
    </div>
  )
}
