/*
 * Shows how the marked model would run and lets the user change agent, effort and speed before
 * choosing it. The panel holds no state: each control reports a patch with just its own field, and
 * the new pick comes back through the props. Controls appear only where they apply, so the panel
 * differs from model to model.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { effortsForAgent } from '@marnu/model-providers/agentEfforts'
import { type Ref, useId } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './ModelPanel.module.css'
import { effortName } from './modelDefaults'
import { placeName } from './ProviderHeading'
import { isCustomized, type ModelItem, type RowPick, recommendedPick } from './rowSettings'

interface ModelPanelProps {
  /**
   * ModelList looks through this element for a checked input or a button when ArrowRight moves the
   * focus here, so the choices must stay real inputs.
   */
  readonly ref?: Ref<HTMLElement>
  readonly item: ModelItem
  /**
   * How the model would run now, with the user's changes in it; the reset button shows only if it
   * counts as customized.
   */
  readonly pick: RowPick
  /** The agents between which the user may choose. */
  readonly agents: readonly AgentKind[]
  readonly isStarred: boolean
  readonly onChange: (patch: Partial<Pick<RowPick, 'agent' | 'effort' | 'fastMode'>>) => void
  readonly onReset: () => void
  readonly onToggleStar: () => void
}

/** How the marked model runs: seen and set before it is chosen. */
export function ModelPanel(props: ModelPanelProps) {
  const { ref, item, pick, agents, isStarred, onChange, onReset, onToggleStar } = props
  const t = useText()
  const { row } = item
  // Efforts and speed depend on the agent, so another agent can bring other choices for the same
  // model. Without an entry there is no choice of speed.
  const entry = row.entries.get(pick.agent)
  // Agents without an entry for this model are left out. The choice itself depends on how many
  // agents are allowed, so it can show a single option.
  const candidates = agents.filter((agent) => row.entries.has(agent))
  const efforts = effortsForAgent(pick.agent, entry?.efforts ?? [])
  return (
    <section ref={ref} aria-label={t('composer.model.panel', { name: row.name })} className={styles.panel}>
      <div className={styles.name}>{row.name}</div>
      <div className={styles.provider}>{placeName(row.provider, row.computer)}</div>
      {agents.length > 1 && (
        <Choice
          label={t('composer.model.agent')}
          value={pick.agent}
          recommended={row.recommended}
          options={candidates.map((agent) => [agent, AGENT_NAMES[agent]])}
          onChoose={(agent) => onChange({ agent })}
        />
      )}
      {efforts.length > 0 && (
        <Choice
          label={t('composer.effort.label')}
          value={pick.effort ?? ''}
          recommended={recommendedPick(row, pick.agent).effort}
          options={efforts.map((effort) => [effort, effortName(t, entry, effort)])}
          onChoose={(effort) => onChange({ effort })}
        />
      )}
      {entry?.supportsFastMode && (
        <Choice
          label={t('composer.model.speed')}
          value={pick.fastMode ? 'fast' : 'standard'}
          options={[
            ['standard', t('composer.effort.standard')],
            ['fast', t('composer.effort.fast')],
          ]}
          onChoose={(speed) => onChange({ fastMode: speed === 'fast' })}
        />
      )}
      <div className={styles.actions}>
        {isCustomized(row, pick) && (
          <Button size="small" variant="quiet" onClick={onReset}>
            {t('composer.model.reset')}
          </Button>
        )}
        {!row.computer && (
          <Button size="small" variant="quiet" onClick={onToggleStar}>
            {t(isStarred ? 'composer.model.unstarShort' : 'composer.model.starShort')}
          </Button>
        )}
      </div>
    </section>
  )
}

/**
 * The value is a plain string, wider than the options: it may match none of them, as when no
 * effort is set, and then no radio button is checked. Leaving out the recommended value, as the
 * speed does, marks no option.
 */
interface ChoiceProps<Value extends string> {
  readonly label: string
  readonly value: string
  readonly recommended?: string | null
  readonly options: readonly (readonly [Value, string])[]
  readonly onChoose: (value: Value) => void
}

function Choice<Value extends string>({ label, value, recommended, options, onChoose }: ChoiceProps<Value>) {
  const t = useText()
  // Each choice needs a group name of its own. With a shared one the browser would treat all radio
  // buttons as one group, and checking an effort would uncheck the agent.
  const name = useId()
  return (
    <fieldset className={styles.choice}>
      <legend>{label}</legend>
      {options.map(([option, text]) => (
        <label key={option} className={styles.option}>
          <input type="radio" name={name} checked={option === value} onChange={() => onChoose(option)} />
          {text}
          {option === recommended && <small>{t('composer.effort.recommended')}</small>}
        </label>
      ))}
    </fieldset>
  )
}
