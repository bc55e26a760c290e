/*
 * Shows one skill as a row with its facts, a switch and a menu, and carries out what the menu
 * offers. Opening, importing and publishing are left to the parent's callbacks, while switching,
 * updating, removing and the use in terminals go to the host from here. The origin decides most of
 * it: the app's own skills can be edited, updated from their source and removed, others can be
 * viewed or imported. Results of the host pass through one helper that turns failures into
 * notices, so each action just looks at whether it went well.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { Skill, SkillResult } from '@marnu/maker-shared/channels'
import { shippedSkillText } from '@marnu/maker-shared/shippedSkills'
import { Ellipsis } from 'lucide-react'
import { AGENT_NAMES } from '../../common/agentNames'
import { showInFolder } from '../../common/showInFolder'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { describeRefusal } from './skillRefusals'
import styles from './skills.module.css'

interface SkillRowProps {
  readonly skill: Skill
  /** The later version that the skill hub has. */
  readonly update: { readonly version: string; readonly open: () => void } | undefined
  readonly onOpen: () => void
  readonly onImport: () => void
  /** Missing when the user can't publish anything. */
  readonly onPublish: (() => void) | undefined
  readonly onRemoved: () => void
}

export function SkillRow({ skill, update: later, onOpen, onImport, onPublish, onRemoved }: SkillRowProps) {
  const t = useText()
  const { name, folder, origin, agents, isEnabled, problem, source, hubVersion, isInTerminals, plugin } = skill
  // Built-in skills may have a translated description. Without one, the skill's own is shown.
  const shipped = origin === 'built-in' ? shippedSkillText(name) : undefined
  const description = shipped ? t(shipped) : skill.description
  // For these the row names the agents that see the skill and the folder it lies in.
  const isFound = origin === 'user' || origin === 'project'

  // Waits for a call that has already begun and reports what went wrong. A rejected call gives a
  // notice and undefined, a refusal gives a notice and is returned. 'changed-here' is returned
  // without a notice, because the update answers it with a question.
  const attempt = async (work: Promise<SkillResult>): Promise<SkillResult | undefined> => {
    const result = await work.catch((error) => void notices.error(describeFailure(error)))
    if (result && !result.ok && result.failure !== 'changed-here') notices.error(describeRefusal(t, result))
    return result ?? undefined
  }
  // Goes by folder, not by name. The switch shows isEnabled of the skill passed in, so it doesn't
  // move by this call alone.
  const switchTo = (isOn: boolean) =>
    hostBridge.skills.setEnabled(folder, isOn).catch((error) => void notices.error(describeFailure(error)))

  /** What the source wants to do by itself now, and didn't when it was last taken in. */
  const findNewWishes = async (from: string): Promise<readonly string[]> => {
    // If the kept skill wishes for A and the source for A and B, the result is B. When the kept
    // one can't be previewed, all wishes of the source count as new. When the source can't be, the
    // result is empty, and it is left to the update to report a refusal.
    const [kept, next] = await Promise.all([hostBridge.skills.preview(folder), hostBridge.skills.preview(from)])
    const known = kept.ok ? kept.wishes : []
    return next.ok ? next.wishes.filter((wish) => !known.includes(wish)) : []
  }
  const update = async (from: string) => {
    // Undefined means that the comparison failed, which has been told already. An empty list means
    // nothing new, and the update goes on without a question.
    const wishes = await findNewWishes(from).catch((error) => void notices.error(describeFailure(error)))
    if (!wishes) return
    const isWanted =
      !wishes.length ||
      (await confirm({
        title: t('skills.update'),
        description: [t('skills.wishes'), ...wishes.map(visibleText)].join(' '),
        confirmText: t('skills.update'),
        mustBeRead: true,
      }))
    if (!isWanted) return
    // The first attempt doesn't insist. If the host answers that the skill was changed here, the
    // user is asked, and only a yes repeats the call with true.
    const first = await attempt(hostBridge.skills.update(name, false))
    const isChanged = first && !first.ok && first.failure === 'changed-here'
    const isConfirmed =
      isChanged &&
      (await confirm({
        title: t('skills.updateQuestion', { name }),
        description: t('skills.updateText'),
        confirmText: t('skills.update'),
        destructive: true,
        mustBeRead: true,
      }))
    // After a no, the refused first result stays, so no success is announced.
    const result = isConfirmed ? await attempt(hostBridge.skills.update(name, true)) : first
    if (result?.ok) notices.success(t('skills.updated', { name }))
  }
  const remove = async () => {
    const isConfirmed = await confirm({
      title: t('skills.removeQuestion', { name }),
      description: t('skills.removeText'),
      confirmText: t('skills.remove'),
      destructive: true,
    })
    // The parent is told just after a removal that succeeded, since it then reads the list again
    // and moves the focus.
    if (isConfirmed && (await attempt(hostBridge.skills.remove(name)))?.ok) onRemoved()
  }
  const showEntry: MenuEntry = { label: t('chat.file.showInFolder'), onSelect: () => void showInFolder(folder) }
  const terminalEntry: MenuEntry = {
    label: t('skills.inTerminals'),
    checked: isInTerminals ?? false,
    // A missing isInTerminals counts as off: it shows no check mark, and its negation switches the
    // entry on.
    onSelect: () => void attempt(hostBridge.skills.setInTerminals(name, !isInTerminals)),
  }
  // Updating needs a known source, and publishing needs the parent's callback. The entry that
  // makes a found skill serve all agents appears only while it reaches fewer agents than there are
  // kinds, and runs the usual import.
  const entries: readonly MenuEntry[] =
    origin === 'app'
      ? [
          { label: t('skills.edit'), onSelect: onOpen },
          ...(source ? [{ label: t('skills.update'), onSelect: () => void update(source) }] : []),
          terminalEntry,
          ...(onPublish ? [{ label: t('skills.publish.open'), onSelect: onPublish }] : []),
          showEntry,
          { kind: 'separator' },
          { label: t('skills.remove'), danger: true, onSelect: () => void remove() },
        ]
      : [
          { label: t('skills.view'), onSelect: onOpen },
          ...(agents.length < AGENT_KINDS.length ? [{ label: t('skills.forAll'), onSelect: onImport }] : []),
          ...(origin === 'plugin' ? [terminalEntry] : []),
          showEntry,
        ]
  return (
    <SettingRow
      label={<span className={styles.name}>{visibleText(name)}</span>}
      hint={
        <>
          {description && <span className={styles.description}>{visibleText(description)}</span>}
          {isFound && (
            <span className={styles.place}>
              {agents.map((kind) => AGENT_NAMES[kind]).join(', ')} · <code>{visibleText(folder)}</code>
            </span>
          )}
          {plugin && <span className={styles.place}>{visibleText(plugin)}</span>}
          {source && (
            <span className={styles.place}>
              {t('skills.source')} <code>{visibleText(source)}</code>
            </span>
          )}
          {hubVersion && (
            <span className={styles.place}>
              {t('skills.hub.title')} · {t('skills.hub.version', { version: visibleText(hubVersion) })}
            </span>
          )}
          {isInTerminals && <span className={styles.place}>{t('skills.isInTerminals')}</span>}
        </>
      }
      error={problem && t('skills.broken', { message: problem.split('\n')[0] ?? '' })}
    >
      {(label) => (
        <>
          {later && (
            <Button aria-describedby={label} onClick={later.open}>
              {t('skills.hub.later', { version: visibleText(later.version) })}
            </Button>
          )}
          <Menu align="end" entries={entries}>
            <IconButton label={t('skills.menu', { name })} icon={<Ellipsis size={16} />} />
          </Menu>
          <Switch checked={isEnabled} onCheckedChange={(isOn) => void switchTo(isOn)} aria-labelledby={label} />
        </>
      )}
    </SettingRow>
  )
}
