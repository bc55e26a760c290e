/*
 * Shows a start screen with a title, a text, rows for language and theme, and a button that leads
 * to the settings. StartView chooses the content and StartSteps lays it out. The choices
 * themselves are handled by the two preference controls, so nothing is stored here.
 */
import { Settings } from 'lucide-react'
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../settings/path'
import { LanguageSelect, ThemeControl } from '../../settings/preferenceControls'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import styles from './StartView.module.css'

/** What the workspace shows while no session is open: the next steps on the way to one. */
export function StartView() {
  const t = useText()
  const navigate = useNavigate()
  // Each row hands its function the label reference, which the control takes as labelledBy; this
  // ties the control to the text of its row.
  return (
    <StartSteps
      title={t('start.title')}
      text={t('start.text')}
      actions={
        <Button icon={<Settings size={14} />} onClick={() => void navigate(settingsPath())}>
          {t('start.openSettings')}
        </Button>
      }
    >
      <SettingRow label={t('settings.general.language')}>{(label) => <LanguageSelect labelledBy={label} />}</SettingRow>
      <SettingRow label={t('settings.general.theme')}>{(label) => <ThemeControl labelledBy={label} />}</SettingRow>
    </StartSteps>
  )
}

interface StartStepsProps {
  readonly title: string
  readonly text: string
  /** One row for each step. */
  readonly children: ReactNode
  /**
   * Stands below the group of rows, outside it.
   */
  readonly actions: ReactNode
}

/**
 * Knows nothing of the steps: the rows come as children and must fit into a SettingGroup.
 */
function StartSteps({ title, text, children, actions }: StartStepsProps) {
  return (
    <main className={styles.start}>
      <div className={styles.column}>
        <header>
          <h1 className={styles.title}>{title}</h1>
          <p className={styles.text}>{text}</p>
        </header>
        <SettingGroup>{children}</SettingGroup>
        <div className={styles.actions}>{actions}</div>
      </div>
    </main>
  )
}
