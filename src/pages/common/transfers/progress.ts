/*
 * Turns the events of a transfer into figures and into the sentence that the user reads. The text
 * function wraps a formatter, which remembers one sample of time and bytes between calls to work
 * out the speed. Events must therefore reach the same function in their order.
 */
import type { TransferProgress } from '@marnu/maker-shared/deviceLink/transfers'
import { sizeLabel } from '../../sizeLabels'
import { translate } from '../../texts'

type Progress = Pick<TransferProgress, 'received' | 'total'> & { readonly phase?: TransferProgress['phase'] }

interface FormattedProgress {
  /**
   * True for a download without a byte so far; an upload at zero already shows its progress.
   */
  readonly preparing: boolean
  /**
   * Whole and at most 100; undefined where the total is 0 and so nothing can be divided by it.
   */
  readonly percent: number | undefined
  readonly received: string
  readonly total: string
  readonly speed: string
}

const UNKNOWN_SPEED = '—'
/**
 * The least time between two samples. Events in between repeat the last speed, which keeps the
 * figure from flickering.
 */
const SAMPLE_MS = 800

/** Keeps what it needs to tell the speed, so each transfer has its own. */
export function createTransferProgressFormatter(now = () => performance.now()) {
  let sample: { time: number; bytes: number; phase: string; speed: number | undefined } | undefined
  return ({ phase = 'download', ...event }: Progress): FormattedProgress => {
    const [received, total] = [Math.max(0, event.received), Math.max(0, event.total)]
    const time = now()
    // Another phase, or fewer bytes than at the sample, begins a new measurement with no speed
    // yet. The first event comes this way too, as there is no sample to match its phase.
    if (sample?.phase !== phase || received < sample.bytes) sample = { time, bytes: received, phase, speed: undefined }
    else if (time - sample.time >= SAMPLE_MS) {
      // Counts from the last sample and not from the start, so it follows the present pace:
      // 8,000,000 bytes in 800 ms are 10,000,000 a second.
      const speed = ((received - sample.bytes) * 1000) / (time - sample.time)
      sample = { time, bytes: received, phase, speed }
    }
    const { speed } = sample
    return {
      preparing: phase === 'download' && received === 0,
      percent: total > 0 ? Math.min(100, Math.floor((received / total) * 100)) : undefined,
      received: sizeLabel(received),
      total: sizeLabel(total),
      speed: speed === undefined ? UNKNOWN_SPEED : `${sizeLabel(Math.round(speed))}/s`,
    }
  }
}

/** What the user reads about a transfer. */
export function createTransferProgressText(now?: () => number) {
  const format = createTransferProgressFormatter(now)
  return (event: Progress): string => {
    const { preparing, percent, received, total, speed } = format(event)
    if (preparing) return translate('chat.remoteFile.fetching')
    const values = { received, total, speed, percent: percent ?? 0 }
    // An event without a phase gets the download text, in line with the formatter's default.
    if (event.phase === 'upload') {
      return translate(`chat.remoteFile.uploadProgress${percent === undefined ? 'Unknown' : ''}`, values)
    }
    return translate(`chat.remoteFile.downloadProgress${percent === undefined ? 'Unknown' : ''}`, values)
  }
}
