/*
 * Takes a text file from the user, adds its words to the dictionary and shows a report. The file
 * is checked for size, decoded and read as CSV here, and only the resulting terms go to the host.
 * Reader and host each count what they left out, and the two are merged into one list of lines.
 * Failures end as a report too, so the dialog is the one place where the outcome appears.
 */
import { readDictionaryCsv } from '@marnu/maker-shared/voice/dictionary/csvImport'
import {
  MAX_VOICE_INPUT_DICTIONARY_ENTRIES,
  MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS,
} from '@marnu/maker-shared/voice/dictionary/entries'
import { useRef, useState } from 'react'
import { hostBridge } from '../../../host'
import { describeFailure, type Translate, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { useDialogExit } from '../../../ui/useDialogExit'
import styles from './DictionaryImport.module.css'

/** A thousand words are far less. */
const MAX_FILE_BYTES = 2_000_000

/** Adds the words of a file, and tells what was taken and what was left. */
export function DictionaryImport() {
  const t = useText()
  const picker = useRef<HTMLInputElement>(null)
  // Undefined keeps the dialog closed. The first line is the main message, the others say what was
  // left out.
  const [report, setReport] = useState<readonly string[]>()
  return (
    <>
      <input
        ref={picker}
        type="file"
        accept=".csv,.txt,text/csv,text/plain"
        hidden
        onChange={async ({ currentTarget }) => {
          // The input is taken out of the event at once, because the event no longer holds it
          // after the await.
          const [file] = currentTarget.files ?? []
          if (file) setReport(await importFile(file, t).catch((failure) => [describeFailure(failure)]))
          // Without this, choosing the same file again would raise no change event, and a
          // corrected file could not be tried twice.
          currentTarget.value = ''
        }}
      />
      <Button variant="quiet" onClick={() => picker.current?.click()}>
        {t('voice.dictionary.import.choose')}
      </Button>
      {report && <ImportReport report={report} onClosed={() => setReport(undefined)} />}
    </>
  )
}

async function importFile(file: File, t: Translate): Promise<readonly string[]> {
  // The size is asked before the content is read, so a huge file is never loaded into memory.
  const text = file.size > MAX_FILE_BYTES ? undefined : decode(await file.arrayBuffer())
  // A file that is too large and one that is not UTF-8 are both reported as an invalid CSV.
  const read = text === undefined ? ({ ok: false, reason: 'invalidCsv' } as const) : readDictionaryCsv(text)
  if (!read.ok) return [t(`voice.dictionary.import.${read.reason}`, { name: file.name })]
  const answer = await hostBridge.voiceInput.dictionary.importManualDictionaryEntries(read.terms)
  const max = MAX_VOICE_INPUT_DICTIONARY_ENTRY_CHARS
  const places = MAX_VOICE_INPUT_DICTIONARY_ENTRIES
  // Repeated and overlong rows were found by the reader; words already known and those without
  // room were counted by the host.
  const left = [
    answer.duplicateExistingCount && t('voice.dictionary.import.existing', { count: answer.duplicateExistingCount }),
    read.duplicateRowCount && t('voice.dictionary.import.repeated', { count: read.duplicateRowCount }),
    read.skippedTooLongCount && t('voice.dictionary.import.tooLong', { count: read.skippedTooLongCount, max }),
    answer.capacitySkippedCount &&
      t('voice.dictionary.import.noRoom', { count: answer.capacitySkippedCount, max: places }),
  ]
  // A count of 0 leaves a 0 in the list instead of a line, and is filtered out. With 12 added, 3
  // repeated and nothing else left out, the report has two lines.
  return [t('voice.dictionary.import.added', { count: answer.importedCount }), ...left.filter((line) => line !== 0)]
}

/** Undefined for what is no text in UTF-8. */
function decode(bytes: ArrayBuffer): string | undefined {
  try {
    // With fatal set, bytes that are not UTF-8 throw. Otherwise they would turn into replacement
    // characters and end up in the dictionary.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return undefined
  }
}

function ImportReport({ report, onClosed }: { readonly report: readonly string[]; readonly onClosed: () => void }) {
  const t = useText()
  // The button closes through exit, which is given onClosed to call; a dismissal by the dialog
  // itself calls onClosed directly.
  const exit = useDialogExit()
  return (
    <Dialog
      exit={exit}
      title={t('voice.dictionary.import.title')}
      description={report[0]}
      actions={
        <Button variant="primary" onClick={() => exit.close(onClosed)}>
          {t('voice.dictionary.import.close')}
        </Button>
      }
      onDismissed={onClosed}
    >
      {report.length > 1 && (
        <ul className={styles.left}>
          {report.slice(1).map((line) => (
            <li key={line}>{line}</li>
          ))}
        </ul>
      )}
    </Dialog>
  )
}
