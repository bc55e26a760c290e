/*
 * Lets the user narrow a search by project, agent, state and last use, and choose the order of its
 * results. The scope belongs to the caller: the menu and the chips both read it and answer with a
 * whole new scope through onChange, never changing the old one. A filter that isn't set is absent
 * from the filters, and the menu shows it as the choice for everything. The projects on offer are
 * derived from the active and archived sessions of this computer.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { ACTIVITY_SPANS, SEARCH_ORDERS, SEARCHED_STATUSES, type SearchFilters } from '@marnu/maker-shared/channels'
import { folderOfProject } from '@marnu/maker-shared/projectKeys'
import { ListFilter, X } from 'lucide-react'
import { useMemo } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import type { SearchScope } from '../../stores/sessions/ConversationSearch'
import { ownArchive, ownSessions } from '../../stores/sessions/sessionList'
import { type Translate, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { arrangement, NOTHING_ARRANGED } from './arrangement'
import { groupSessions } from './groupSessions'
import styles from './SearchField.module.css'

interface SearchScopeProps {
  readonly scope: SearchScope
  readonly onChange: (scope: SearchScope) => void
}

/** Narrows a search to some sessions, and tells what stands first. */
export function SearchScopeMenu({ scope, onChange }: SearchScopeProps) {
  const t = useText()
  const { filters, sortBy } = scope
  // Adds to the filters already set: choosing an agent while a state is chosen keeps both, and the
  // order stays as it is.
  const narrow = (change: SearchFilters) => onChange({ sortBy, filters: { ...filters, ...change } })
  const widen = (key: keyof SearchFilters) => onChange(widened(scope, key))
  const projects = useProjects()
  // A chosen project is recognised by the first of its directories. Without one the value is '',
  // which matches the entry for any project.
  return (
    <Menu
      align="end"
      entries={[
        choice(t('sessionSearch.project'), filters.workingDirs?.[0] ?? '', [
          { value: '', label: t('sessionSearch.anyProject'), choose: () => widen('workingDirs') },
          ...projects.map(({ directory, directories, name }) => ({
            value: directory,
            label: name,
            // Passes all directories of the project, so sessions in linked folders are searched
            // too. Its own must stay first, as the menu and the chips identify the project by it.
            choose: () => narrow({ workingDirs: directories }),
          })),
        ]),
        choice(t('sessionSearch.agent'), filters.agentKind ?? 'all', [
          { value: 'all', label: t('sessionSearch.anyAgent'), choose: () => widen('agentKind') },
          ...AGENT_KINDS.map((kind) => ({
            value: kind,
            label: AGENT_NAMES[kind],
            choose: () => narrow({ agentKind: kind }),
          })),
        ]),
        choice(
          t('sessionSearch.state'),
          filters.status ?? 'all',
          SEARCHED_STATUSES.map((status) => ({
            value: status,
            label: t(`sessionSearch.states.${status}`),
            // 'all' isn't stored as a value but takes the filter away.
            choose: () => (status === 'all' ? widen('status') : narrow({ status })),
          })),
        ),
        choice(
          t('sessionSearch.lastUsed'),
          filters.lastActivity ?? 'all',
          ACTIVITY_SPANS.map((lastActivity) => ({
            value: lastActivity,
            label: t(`sessionSearch.spans.${lastActivity}`),
            choose: () => (lastActivity === 'all' ? widen('lastActivity') : narrow({ lastActivity })),
          })),
        ),
        { kind: 'separator' },
        choice(
          t('sessionSearch.order'),
          sortBy,
          SEARCH_ORDERS.map((order) => ({
            value: order,
            label: t(`sessionSearch.orders.${order}`),
            // Changes only the order; the filters are handed on as they are.
            choose: () => onChange({ filters, sortBy: order }),
          })),
        ),
      ]}
    >
      <IconButton
        className={styles.narrow}
        label={t('sessionSearch.narrow')}
        data-active={Object.keys(filters).length > 0 || undefined}
        icon={<ListFilter size={14} />}
      />
    </Menu>
  )
}

interface Choice {
  readonly value: string
  readonly label: string
  readonly choose: () => void
}

/**
 * Builds a submenu that shows the label of the current choice beside its own and ticks it inside.
 * If the chosen value is no longer among the choices, such as a project that has gone from the
 * list, the value is empty and nothing is ticked.
 */
function choice(label: string, chosen: string, choices: readonly Choice[]): MenuEntry {
  return {
    kind: 'submenu',
    label,
    value: choices.find(({ value }) => value === chosen)?.label ?? '',
    entries: choices.map((one) => ({ label: one.label, checked: one.value === chosen, onSelect: one.choose })),
  }
}

/**
 * Leaves the key out rather than setting it to undefined, because the menu button counts the keys
 * to tell whether the search is narrowed. Taking status from { status, agentKind } leaves {
 * agentKind }.
 */
function widened({ filters, sortBy }: SearchScope, key: keyof SearchFilters): SearchScope {
  const { [key]: _, ...others } = filters
  return { filters: others, sortBy }
}

/** What the search is narrowed to, each with a way to take it back. */
export function SearchScopeChips({ scope, onChange }: SearchScopeProps) {
  const t = useText()
  const names = namesOf(scope.filters, useProjects(), t)
  return (
    <div className={styles.chips}>
      {names.map(({ key, name }) => (
        <button
          key={key}
          type="button"
          className={styles.chip}
          aria-label={t('sessionSearch.widen', { name })}
          onClick={() => onChange(widened(scope, key))}
        >
          <span>{name}</span>
          <X size={12} />
        </button>
      ))}
    </div>
  )
}

function namesOf(
  filters: SearchFilters,
  projects: readonly Project[],
  t: Translate,
): readonly { key: keyof SearchFilters; name: string }[] {
  // A missing filter reads as 'all', which yields no chip, so only real restrictions are listed.
  const { workingDirs, agentKind = 'all', status = 'all', lastActivity = 'all' } = filters
  const [project] = workingDirs ?? []
  // A project that isn't in the list is named by its directory, so its chip still appears and can
  // be taken back. Without a project filter this is undefined and there is no chip.
  const projectName = projects.find(({ directory }) => directory === project)?.name ?? project
  return [
    ...(projectName ? [{ key: 'workingDirs' as const, name: projectName }] : []),
    ...(agentKind === 'all' ? [] : [{ key: 'agentKind' as const, name: AGENT_NAMES[agentKind] }]),
    ...(status === 'all' ? [] : [{ key: 'status' as const, name: t(`sessionSearch.states.${status}`) }]),
    ...(lastActivity === 'all'
      ? []
      : [{ key: 'lastActivity' as const, name: t(`sessionSearch.spans.${lastActivity}`) }]),
  ]
}

interface Project {
  readonly directory: string
  /** All by which it is known, this one first. */
  readonly directories: readonly string[]
  readonly name: string
}

/** Those of this computer. The project used last comes first, and those that the list hides can be searched. */
function useProjects(): readonly Project[] {
  const active = useStore(ownSessions, ({ rows }) => rows)
  const archived = useStore(ownArchive, ({ rows }) => rows)
  const aliases = useStore(arrangement, (arranged) => arranged.aliases)
  const linkedProjects = useStore(arrangement, (arranged) => arranged.linkedProjects)
  return useMemo(() => {
    // Copies the rows without their pins, so that a pinned session counts towards its project like
    // the others.
    const rows = [...active, ...archived].map((row) => ({ ...row, pinnedAt: null }))
    // Only the aliases and links of the user's arrangement are applied; the rest stays at
    // NOTHING_ARRANGED, so other choices made for the list don't affect this one.
    return groupSessions(rows, { ...NOTHING_ARRANGED, aliases, linkedProjects }).flatMap((group) => {
      const { kind, key, directory, name } = group
      // Each entry of linkedProjects is a set of project keys that belong together. The first set
      // with this group's key supplies the other folders; without one there are none.
      const others = linkedProjects.find((keys) => keys.includes(key))?.map(folderOfProject) ?? []
      // The set drops repeats but keeps the order: '/a' with the linked folders '/b' and '/a'
      // gives '/a', '/b'. Groups of another kind return an empty array and vanish in flatMap.
      return kind === 'project' ? { directory, directories: [...new Set([directory, ...others])], name } : []
    })
  }, [active, archived, aliases, linkedProjects])
}
