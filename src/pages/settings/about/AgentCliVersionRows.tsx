/*
 * Draws one version row for each of three agents under a common title; the agents are written out
 * here, so another one needs a row and a label text of its own.
 */
import { useText } from '../../texts'
import { SettingGroup } from '../../ui/SettingRow'
import { AgentVersionRow } from '../AgentVersionRow'

/** The agents' programs, with what is newer. */
export function AgentCliVersionRows() {
  const t = useText()
  return (
    <SettingGroup title={t('settings.about.agentVersions')}>
      <AgentVersionRow agent="claude-code" label={t('settings.about.claudeCodeVersionLabel')} />
      <AgentVersionRow agent="codex" label={t('settings.about.codexVersionLabel')} />
      <AgentVersionRow agent="pi" label={t('settings.about.piVersionLabel')} />
    </SettingGroup>
  )
}
