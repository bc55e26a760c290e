import type { GhostPermissionItem } from '@marnu/maker-shared/ghosts/permissions'
import type { TextKey } from '@marnu/maker-shared/texts'
import {
  Bell,
  Bot,
  FolderOpen,
  Globe,
  Images,
  KeyRound,
  Library,
  type LucideIcon,
  MessageSquareText,
  Puzzle,
  Sparkles,
  SquareTerminal,
  TriangleAlert,
  Wrench,
} from 'lucide-react'
import { useText } from '../../texts'
import { visibleText } from '../visibleText'
import styles from './PluginPermissions.module.css'

const SIGNS: Readonly<Record<string, LucideIcon>> = {
  ...{ program: SquareTerminal, hook: MessageSquareText, agent: Bot, network: Globe, secret: KeyRound, job: Images },
  ...{ workspace: FolderOpen, fs: FolderOpen, library: Library, notify: Bell, badge: Bell, confirm: Bell },
  ...{ card: MessageSquareText, skill: Sparkles, tool: Wrench },
}

interface PluginPermissionsProps {
  readonly items: readonly GhostPermissionItem[]
  /** Many tools are one thing: nobody reads on behind a long list of them. */
  readonly foldsTools?: boolean
}

const MOST_TOOLS = 3

/** What a plug-in may do, a line for each thing. A program of its own can do anything, and looks like that. */
export function PluginPermissions({ items, foldsTools = false }: PluginPermissionsProps) {
  const t = useText()
  const tools = items.filter(({ kind }) => kind === 'tool')
  const isFolded = foldsTools && tools.length > MOST_TOOLS
  return (
    <ul className={styles.items}>
      {(isFolded ? items.filter((item) => !tools.includes(item)) : items).map((item) => (
        <PermissionRow key={item.key} item={item} />
      ))}
      {isFolded && (
        <li>
          <Wrench size={16} aria-hidden />
          <div>
            {t('settings.ghosts.consent.tools', { count: tools.length })}
            <p>{visibleText(tools.map(({ labelArgs }) => labelArgs?.name).join(', '))}</p>
          </div>
        </li>
      )}
    </ul>
  )
}

function PermissionRow({ item }: { readonly item: GhostPermissionItem }) {
  const t = useText()
  const { kind, labelKey, labelArgs, detailKey, detailArgs, detail } = item
  const isGrave = kind === 'program'
  const Sign = isGrave ? TriangleAlert : (Object.hasOwn(SIGNS, kind) && SIGNS[kind]) || Puzzle
  // The host has made the keys.
  const say = (key: string, args: GhostPermissionItem['labelArgs']) =>
    t(`settings.ghosts.perm.${key}` as TextKey, shown(args))
  return (
    <li className={isGrave ? styles.grave : undefined}>
      <Sign size={16} aria-hidden />
      <div>
        {say(labelKey, labelArgs)}
        {detailKey && <p>{say(detailKey, detailArgs)}</p>}
        {detail && (
          // The author's words, not the app's.
          <p data-selectable>
            <q>{visibleText(detail)}</q>
          </p>
        )}
      </div>
    </li>
  )
}

/** Names that others have given: none of them hides a part of itself, or of the words around it. */
const shown = (args: GhostPermissionItem['labelArgs'] = {}) =>
  Object.fromEntries(
    Object.entries(args).map(([name, value]) => [name, typeof value === 'string' ? visibleText(value) : value]),
  )
