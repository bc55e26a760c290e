/*
 * Lets the user pick items and look into their files, has the host write them, and shows how each
 * one fared. The state goes from 'choosing' through 'writing' to 'done' and never back. Results
 * don't come from the answer to convert but as steps, which are gathered by item id and shown by
 * Outcome. On leaving, onClosed tells the parent whether writing had been started.
 */
import type { ConversionFile, ConversionItem, ConversionStep, ConversionTarget } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { classNames } from '../../ui/classNames'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { useReading } from '../../ui/useReading'
import styles from './customizations.module.css'
import { placeIn } from './placeIn'

interface CarryOverDialogProps {
  readonly folder: string
  readonly agent: ConversionTarget
  readonly items: readonly ConversionItem[]
  readonly from: string
  readonly to: string
  /**
   * True as soon as writing has begun, even if it failed or is still going on, because files may
   * have changed by then.
   */
  readonly onClosed: (hasWritten: boolean) => void
}

/** Shows every file before it is written, and what came of it. */
export function CarryOverDialog({ folder, agent, items, from, to, onClosed }: CarryOverDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // Ids that the user has unticked, so the empty set means that everything possible is chosen.
  // With a, b and c, where b has an obstacle and c is unticked, this holds c and only a is
  // converted.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set())
  const [steps, setSteps] = useState<ReadonlyMap<string, ConversionStep>>(new Map())
  const [state, setState] = useState<'choosing' | 'writing' | 'done'>('choosing')
  // Subscribes on opening and not on start, so the first steps of a conversion aren't missed. What
  // onStep returns serves as the effect's cleanup.
  useEffect(
    () =>
      hostBridge.crossAgent.onStep((step) => {
        // Another window can carry something over at the same time.
        if (step.workingDir !== folder || step.agentKind !== agent) return
        // A new Map, since React wouldn't notice a change within the old one. A later step of the
        // same item replaces the earlier one.
        setSteps((known) => new Map(known).set(step.itemId, step))
      }),
    [folder, agent],
  )
  const chosen = items.filter(({ id, obstacle }) => !obstacle && !left.has(id))
  // The id goes out of the set when ticked and into it when unticked.
  const choose = (id: string, isChosen: boolean) =>
    setLeft(new Set(isChosen ? [...left].filter((one) => one !== id) : [...left, id]))
  const reading = useReading()
  const close = () => exit.close(() => onClosed(state !== 'choosing'))
  // Checkboxes are disabled from here on, so what is shown as ticked stays what was sent. Old
  // steps are cleared first, as another window may have caused some for the same folder and agent.
  // 'done' means that the attempt is over, not that each item succeeded.
  const start = async () => {
    setState('writing')
    setSteps(new Map())
    await tellFailure(() => hostBridge.crossAgent.convert(folder, agent, chosen))
    setState('done')
  }
  return (
    <Dialog
      exit={exit}
      title={t('customizations.conversion.dialogTitle', { from, to })}
      description={t('customizations.conversion.hint')}
      width={640}
      reading={reading}
      onDismissed={() => onClosed(state !== 'choosing')}
      actions={
        <>
          {state === 'choosing' && <Button onClick={close}>{t('ui.cancel')}</Button>}
          {/* One button all along, so that it keeps the focus. */}
          <Button
            variant="primary"
            busy={state === 'writing'}
            reading={reading}
            disabled={state === 'choosing' && !chosen.length}
            onClick={state === 'done' ? close : () => void start()}
          >
            {t(state === 'done' ? 'customizations.conversion.done' : 'customizations.conversion.start')}
          </Button>
        </>
      }
    >
      <ul className={styles.conversions}>
        {items.map((item) => (
          <li key={item.id}>
            <Checkbox
              label={item.label}
              checked={!item.obstacle && !left.has(item.id)}
              disabled={Boolean(item.obstacle) || state !== 'choosing'}
              onCheckedChange={(isChosen) => choose(item.id, isChosen)}
            />
            <Outcome step={steps.get(item.id)} obstacle={item.obstacle} />
            <Notes item={item} from={from} to={to} />
            {item.files.map((file) => (
              <FilePreview key={file.path} file={file} folder={folder} />
            ))}
          </li>
        ))}
      </ul>
    </Dialog>
  )
}

/**
 * The paragraph is there even without a text, because screen readers announce changes in a status
 * region more reliably if it existed before.
 */
function Outcome({
  step,
  obstacle,
}: {
  readonly step: ConversionStep | undefined
  readonly obstacle: string | undefined
}) {
  const t = useText()
  // A step takes the place of the obstacle. Filtering drops a missing detail, so no separator is
  // left hanging after the status.
  const text = step
    ? [t(`customizations.conversion.status.${step.status}`), step.detail].filter(Boolean).join(' · ')
    : obstacle
  return (
    <p role="status" className={classNames(styles.outcome, step && styles[step.status])}>
      {text && visibleText(text)}
    </p>
  )
}

/**
 * The key is made of reason and name, so an item must not carry the same pair twice. Notes without
 * settings get an empty list, which keeps join working.
 */
function Notes({ item, from, to }: { readonly item: ConversionItem; readonly from: string; readonly to: string }) {
  const t = useText()
  if (!item.notes.length) return null
  return (
    <div className={styles.notes}>
      {t('customizations.conversion.notes.title')}
      <ul>
        {item.notes.map(({ reason, name, settings = [] }) => (
          <li key={`${reason} ${name}`}>
            {visibleText(
              t(`customizations.conversion.notes.${reason}`, { name, from, to, settings: settings.join(', ') }),
            )}
          </li>
        ))}
      </ul>
    </div>
  )
}

/**
 * Collapsed until opened. Only null counts as having no text to show; an empty text still gets its
 * own block. A file that isn't new is marked as an addition.
 */
function FilePreview({ file, folder }: { readonly file: ConversionFile; readonly folder: string }) {
  const t = useText()
  return (
    <details className={styles.file}>
      <summary>
        <span>{visibleText(placeIn(folder, file.path))}</span>
        <span className={styles.origin}>
          {t(file.isNew ? 'customizations.conversion.newFile' : 'customizations.conversion.addition')}
        </span>
      </summary>
      {file.text === null ? (
        <p>{t('customizations.conversion.noText')}</p>
      ) : (
        <pre data-selectable>{visibleText(file.text)}</pre>
      )}
    </details>
  )
}
