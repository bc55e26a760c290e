/*
 * Fetches a 200 MB file from an SSH host with downloadRemoteFile and with a bare cat, in turns
 * over the same connection, first on a line without added delay and then with 25 ms each way. It
 * prints the median times of both and the longest pause of this process's event loop during the
 * downloads. The connections are closed before the host, and the folder goes last.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { connectionsTo, startSshHost } from '../e2e/support/sshHost'
import { downloadRemoteFile } from '../src/main/remoteHosts/files/download'
import type { RemoteHost } from '../src/main/remoteHosts/types'
import { median, printFigure } from './support/figure'

// What it takes to bring a file from an SSH host, against the shortest command that does so over the same connection.

const ROUNDS = 5
const SIZE = 200 * 1024 * 1024

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-bench-'))
const far = await startSshHost(path.join(folder, 'host'))
const pool = connectionsTo(far, folder)
const source = path.join(far.home, 'film')
fs.writeFileSync(source, Buffer.alloc(SIZE, 'some bytes of a film '))

try {
  for (const delayMs of [0, 25]) {
    // Set before connecting, so that the connection is made over the line that is measured.
    far.line.delay(delayMs)
    await measure(await pool.connect('build'), delayMs)
  }
} finally {
  await pool.close()
  await far.close()
  fs.rmSync(folder, { recursive: true, force: true })
}
process.exit(0)

async function measure(host: RemoteHost, delayMs: number) {
  const times: [number[], number[]] = [[], []]
  const pauses: number[] = []
  const watch = { signal: new AbortController().signal, onProgress: () => {} }
  for (let round = 0; round < ROUNDS; round++) {
    // A new histogram each round, running during the download alone, keeps the pauses of the bare
    // copy out. Its values are nanoseconds: a maximum of 6,000,000 is 6 ms, and 5 once the timer's
    // own period is taken off.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    times[0].push(await timeOf(() => downloadRemoteFile(host, source, path.join(folder, 'film'), watch)))
    delay.disable()
    // The timer that measures has a period of one millisecond itself.
    pauses.push(delay.max / 1e6 - 1)
    times[1].push(await timeOf(() => copyByCommand(host)))
  }
  const way = delayMs ? `, ${delayMs} ms each way` : ''
  printFigure(`200 MB from an SSH host instead of a bare cat${way}, ms`, median(times[0]), median(times[1]), {
    times: 1.3,
  })
  printFigure(`longest pause of the app meanwhile${way}, ms`, median(pauses), undefined, { atMost: 20 })
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const begin = performance.now()
  await work()
  return performance.now() - begin
}

async function copyByCommand(host: RemoteHost): Promise<void> {
  const channel = await host.execStream(`cat '${source}'`)
  const file = fs.createWriteStream(path.join(folder, 'copy'))
  channel.onStdoutBytes((bytes) => file.write(bytes))
  // Resolves when the file has taken its last bytes and not already when the channel closes, so
  // the time includes the writing, as a finished download does.
  await new Promise((resolve) => channel.onClose(() => file.end(resolve)))
}
