import type { MessagePort } from 'node:worker_threads'
import { errorText } from '../../foundation/errorCode'
import { readConversation, scanRecords } from './readerTasks'
import type { ReaderReply, ReaderTask, ReadRows, ScannedPart } from './types'

/** Does one task after the other. The next part of an outcome follows when the host has done with the last one. */
export function serveReader(port: MessagePort): void {
  const reply = (message: ReaderReply, moved: ArrayBuffer[] = []) => port.postMessage(message, moved)
  let goOn = () => {}

  async function perform(task: ReaderTask): Promise<void> {
    const parts: Iterable<ReadRows | ScannedPart> = task.kind === 'scan' ? scanRecords(task) : readConversation(task)
    for (const part of parts) {
      const isTaken = new Promise<void>((resolve) => {
        goOn = resolve
      })
      reply({ kind: 'part', part }, 'rows' in part ? picturesOf(part) : [])
      await isTaken
    }
  }

  port.on('message', (task: ReaderTask | 'go-on') => {
    if (task === 'go-on') return goOn()
    perform(task).then(
      () => reply({ kind: 'end' }),
      (error) => reply({ kind: 'end', error: errorText(error) }),
    )
  })
}

/** Their bytes move to the host without being copied. */
const picturesOf = ({ rows }: ReadRows) =>
  rows.flatMap(({ pictures = [] }) => pictures.map(({ bytes }) => bytes.buffer as ArrayBuffer))
