/*
 * Draws the two filters of the import list, by source and by placement, each as a labelled
 * segmented control. Nothing is stored here: the chosen values come in as props, and a choice goes
 * out through the matching callback. Both rows share the generic FilterRow, which turns a list of
 * values into options.
 */
import { useId } from 'react'
import { useText } from '../../texts'
import { SegmentedControl } from '../../ui/SegmentedControl'
import styles from './import.module.css'
import { type CandidateFilter, PLACEMENTS, SOURCES } from './importCandidates'

export interface ImportFiltersProps extends Pick<CandidateFilter, 'source' | 'placement'> {
  readonly onSourceChange: (source: CandidateFilter['source']) => void
  readonly onPlacementChange: (placement: CandidateFilter['placement']) => void
}

export function ImportFilters({ source, placement, onSourceChange, onPlacementChange }: ImportFiltersProps) {
  const t = useText()
  // The values themselves are the last part of the text key, so a value added to SOURCES or
  // PLACEMENTS needs a text of the same name.
  const nameOf = (value: (typeof SOURCES | typeof PLACEMENTS)[number]) => t(`settings.sessionImport.filters.${value}`)
  return (
    <div className={styles.filters}>
      <FilterRow
        label={t('settings.sessionImport.filters.source')}
        values={SOURCES}
        value={source}
        nameOf={nameOf}
        onChange={onSourceChange}
      />
      <FilterRow
        label={t('settings.sessionImport.filters.placement')}
        values={PLACEMENTS}
        value={placement}
        nameOf={nameOf}
        onChange={onPlacementChange}
      />
    </div>
  )
}

/**
 * Value ties the list, the present value and the callback together, so a source can't be passed to
 * the placement row by mistake.
 */
interface FilterRowProps<Value extends string> {
  readonly label: string
  readonly values: readonly Value[]
  readonly value: Value
  readonly nameOf: (value: Value) => string
  readonly onChange: (value: Value) => void
}

function FilterRow<Value extends string>({ label, values, value, nameOf, onChange }: FilterRowProps<Value>) {
  // Both rows are on the page at once; useId gives each label its own id for aria-labelledby.
  const id = useId()
  return (
    <div className={styles.filter}>
      <span id={id}>{label}</span>
      <SegmentedControl
        aria-labelledby={id}
        value={value}
        onValueChange={onChange}
        options={values.map((one) => ({ value: one, label: nameOf(one) }))}
      />
    </div>
  )
}
