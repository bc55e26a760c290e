import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { Skill, SkillResult } from '@marnu/maker-shared/channels'
import { Ellipsis } from 'lucide-react'
import { AGENT_NAMES } from '../../common/agentNames'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'
import { Switch } from '../../ui/Switch'
import { describeRefusal } from './refusals'
import styles from './skills.module.css'

interface SkillRowProps {
  readonly skill: Skill
  readonly onOpen: () => void
  readonly onImport: () => void
  readonly onRemoved: () => void
}

export function SkillRow({ skill, onOpen, onImport, onRemoved }: SkillRowProps) {
  const t = useText()
  const { name, description, folder, origin, agents, isEnabled, problem, source, isInTerminals } = skill
  const isFound = origin === 'user' || origin === 'project'

  const attempt = async (work: Promise<SkillResult>): Promise<SkillResult | undefined> => {
    const result = await work.catch((error) => void notices.error(describeFailure(error)))
    if (result && !result.ok && result.failure !== 'changed-here') notices.error(describeRefusal(t, result))
    return result ?? undefined
  }
  const switchTo = (isOn: boolean) =>
    hostBridge.skills.setEnabled(folder, isOn).catch((error) => void notices.error(describeFailure(error)))

  const update = async () => {
    const first = await attempt(hostBridge.skills.update(name, false))
    const isChanged = first && !first.ok && first.failure === 'changed-here'
    const isConfirmed =
      isChanged &&
      (await confirm({
        title: t('skills.updateQuestion', { name }),
        description: t('skills.updateText'),
        confirmText: t('skills.update'),
        destructive: true,
      }))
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
    if (isConfirmed && (await attempt(hostBridge.skills.remove(name)))?.ok) onRemoved()
  }
  const show = async () => {
    const { success } = await hostBridge.showItemInFolder({ filePath: folder }).catch(() => ({ success: false }))
    if (!success) notices.error(t('chat.media.openFolderFailed'))
  }
  const showEntry: MenuEntry = { label: t('chat.file.showInFolder'), onSelect: () => void show() }
  const entries: readonly MenuEntry[] =
    origin === 'app'
      ? [
          { label: t('skills.edit'), onSelect: onOpen },
          ...(source ? [{ label: t('skills.update'), onSelect: () => void update() }] : []),
          {
            label: t('skills.inTerminals'),
            checked: isInTerminals ?? false,
            onSelect: () => void attempt(hostBridge.skills.setInTerminals(name, !isInTerminals)),
          },
          showEntry,
          { kind: 'separator' },
          { label: t('skills.remove'), danger: true, onSelect: () => void remove() },
        ]
      : [
          { label: t('skills.view'), onSelect: onOpen },
          ...(agents.length < AGENT_KINDS.length ? [{ label: t('skills.forAll'), onSelect: onImport }] : []),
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
          {source && (
            <span className={styles.place}>
              {t('skills.source')} <code>{visibleText(source)}</code>
            </span>
          )}
          {isInTerminals && <span className={styles.place}>{t('skills.isInTerminals')}</span>}
        </>
      }
      error={problem && t('skills.broken', { message: problem.split('\n')[0] ?? '' })}
    >
      {(label) => (
        <>
          <Menu align="end" entries={entries}>
            <IconButton label={t('skills.menu', { name })} icon={<Ellipsis size={16} />} />
          </Menu>
          <Switch checked={isEnabled} onCheckedChange={(isOn) => void switchTo(isOn)} aria-labelledby={label} />
        </>
      )}
    </SettingRow>
  )
}
