import type { MessagePort } from 'node:worker_threads'
import { readConversation, scanRecords } from './tasks'
import type { ReaderTask, ReadRows, RecordFile } from './types'

/** Does one task and ends. The next part follows when the host has done with the last one. */
export async function serveReader(port: MessagePort, task: ReaderTask): Promise<void> {
  const parts: Iterable<ReadRows | readonly RecordFile[]> =
    task.kind === 'scan' ? scanRecords(task) : readConversation(task)
  for (const part of parts) {
    const isTaken = new Promise((resolve) => port.once('message', resolve))
    port.postMessage(part, 'rows' in part ? picturesOf(part) : [])
    await isTaken
  }
  port.postMessage(null)
}

/** Their bytes move to the host without being copied. */
const picturesOf = ({ rows }: ReadRows) =>
  rows.flatMap(({ pictures = [] }) => pictures.map(({ bytes }) => bytes.buffer as ArrayBuffer))
