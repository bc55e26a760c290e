/*
 * Lets the user set their own price for a model or go back to the listed one. The fields hold
 * plain text while the user types; only saving turns them into numbers, marks the wrong ones or
 * hands a complete price to the host. Saving and resetting both end in `store`, which closes the
 * dialog once the host has accepted.
 */
import type { ModelPrice, ModelPriceView, PriceTarget } from '@marnu/maker-shared/channels'
import { type FormEvent, useId, useState } from 'react'
import { formatAmount } from '../../common/money'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { Field, TextField } from '../../ui/Field'
import { notices } from '../../ui/notices'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './usage.module.css'

/**
 * The order of the fields in the form. The first two are required, the cache prices may stay
 * empty.
 */
const FIGURES = ['input', 'output', 'cacheRead', 'cacheCreate'] as const
type Figure = (typeof FIGURES)[number]

interface PriceDialogProps {
  readonly target: PriceTarget
  readonly name: string
  readonly view: ModelPriceView
  readonly onClosed: () => void
}

/** What the user pays for a million tokens of a model. */
export function PriceDialog({ target, name, view: { reference, own, hasConflict }, onClosed }: PriceDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const form = useId()
  // The user's own price goes before the listed one; with neither, the fields start empty and the
  // currency is USD.
  const known = own ?? reference
  const [currency, setCurrency] = useState(known?.currency ?? 'USD')
  // Kept as text so that unfinished input such as "0," survives typing. These are only starting
  // values: a `view` that changes later doesn't reach the fields.
  const [figures, setFigures] = useState<Readonly<Record<Figure, string>>>({
    input: String(known?.input ?? ''),
    output: String(known?.output ?? ''),
    cacheRead: String(known?.cacheRead ?? ''),
    cacheCreate: String(known?.cacheCreate ?? ''),
  })
  const [wrong, setWrong] = useState<readonly Figure[]>([])

  // Null takes the place of a price when the user resets it. The notice and the closing come after
  // the host's answer, so a call that fails skips both and what was typed stays in the dialog.
  const store = async (price: ModelPrice | null) => {
    await tellFailure(async () => {
      await hostBridge.spending.setPrice(target, price)
      notices.success(t('spending.price.saved'))
      exit.close(onClosed)
    })
  }
  const save = (event: FormEvent) => {
    event.preventDefault()
    const read = Object.fromEntries(FIGURES.map((figure) => [figure, readFigure(figures[figure])]))
    const { input, output, cacheRead, cacheCreate } = read
    // A filled field is wrong when it can't be read, an empty one only when it is required. With
    // input "3", output empty and cacheRead "abc", the faults are output and cacheRead.
    const faults = FIGURES.filter((figure) =>
      figures[figure].trim() ? read[figure] === undefined : figure === 'input' || figure === 'output',
    )
    setWrong(faults)
    // Empty required fields are among the faults already; the comparisons with undefined also tell
    // the compiler that both numbers exist.
    if (faults.length || input === undefined || output === undefined) return
    void store({
      currency,
      input,
      output,
      ...(cacheRead !== undefined && { cacheRead }),
      ...(cacheCreate !== undefined && { cacheCreate }),
    })
  }
  // The listed price is told even when the user has their own, so that the two can be compared.
  const listed = reference && {
    input: formatAmount({ amount: reference.input, currency: reference.currency }),
    output: formatAmount({ amount: reference.output, currency: reference.currency }),
  }
  return (
    <Dialog
      exit={exit}
      title={t('spending.price.title', { model: name })}
      description={[
        t('spending.price.text'),
        listed
          ? t(hasConflict ? 'spending.price.listChanged' : 'spending.price.list', listed)
          : t('spending.price.unlisted'),
      ].join(' ')}
      onDismissed={onClosed}
      actions={
        <>
          {own && <Button onClick={() => void store(null)}>{t('spending.price.reset')}</Button>}
          <Button variant="primary" type="submit" form={form}>
            {t('spending.price.save')}
          </Button>
        </>
      }
    >
      <form id={form} className={styles.form} onSubmit={save} noValidate>
        <Field label={t('spending.price.currency')}>
          {(attributes) => (
            <SegmentedControl
              {...attributes}
              aria-label={t('spending.price.currency')}
              value={currency}
              onValueChange={setCurrency}
              options={[
                { value: 'USD', label: 'USD' },
                { value: 'CNY', label: 'CNY' },
              ]}
            />
          )}
        </Field>
        {FIGURES.map((figure) => (
          <TextField
            key={figure}
            label={t(`spending.price.${figure}`)}
            error={wrong.includes(figure) && t('spending.price.wrong')}
            inputMode="decimal"
            value={figures[figure]}
            onValueChange={(value) => setFigures((before) => ({ ...before, [figure]: value }))}
          />
        ))}
      </form>
    </Dialog>
  )
}

/**
 * Takes a comma as the decimal mark, too: "0,25" gives 0.25. Empty text becomes NaN on purpose, as
 * `Number('')` would be 0 and pass for a free model. A typed 0 is valid; negative, infinite and
 * unreadable input gives undefined.
 */
function readFigure(text: string): number | undefined {
  const value = Number(text.trim().replace(',', '.') || Number.NaN)
  return Number.isFinite(value) && value >= 0 ? value : undefined
}
