/*
 * Renders each header as a name input and a password input, and hands every edit or removal to the
 * parent as a whole new array through onChange. It holds no state of its own, so what shows is
 * what the parent passes back in rows. The last row is the one to type a new header into: it can't
 * be removed, and an edit to it also passes through withEmptyRow.
 */
import { X } from 'lucide-react'
import { useText } from '../../texts'
import { TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { type HeaderRow, withEmptyRow } from './headerRows'
import styles from './providers.module.css'

interface HeaderFieldsProps {
  /** False where the title stands above already. */
  readonly isTitled?: boolean
  readonly rows: readonly HeaderRow[]
  /**
   * An empty string shows no alert, just as undefined does.
   */
  readonly error: string | undefined
  readonly onChange: (rows: readonly HeaderRow[]) => void
}

/** Names and values of headers; a new row appears as the last one is filled. */
export function HeaderFields({ isTitled = true, rows, error, onChange }: HeaderFieldsProps) {
  const t = useText()
  // The part is laid over the row at this index, so typing a name keeps the value that stands
  // beside it. The other rows are passed on as the same objects.
  const edit = (index: number, part: Partial<HeaderRow>) => {
    const next = rows.map((row, at) => (at === index ? { ...row, ...part } : row))
    // With three rows, an edit at index 2 goes through withEmptyRow, while one at index 0 or 1
    // passes on the three rows as they are.
    onChange(index === rows.length - 1 ? withEmptyRow(next) : next)
  }
  return (
    <fieldset aria-label={t('settings.providers.agent.headers')} className={styles.headers}>
      {isTitled && <legend>{t('settings.providers.agent.headers')}</legend>}
      {rows.map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place; its name changes while it is typed.
        <div key={index} className={styles.headerRow}>
          <TextInput
            aria-label={t('settings.providers.agent.headerName')}
            placeholder="X-Header"
            value={row.name}
            onValueChange={(name) => edit(index, { name })}
          />
          <TextInput
            type="password"
            aria-label={t('settings.providers.agent.headerValue')}
            value={row.value}
            onValueChange={(value) => edit(index, { value })}
          />
          <IconButton
            label={t('settings.providers.agent.removeHeader')}
            icon={<X size={14} />}
            disabled={index === rows.length - 1}
            onClick={() => onChange(rows.filter((_, at) => at !== index))}
          />
        </div>
      ))}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </fieldset>
  )
}
