/*
 * Fetches a file of 200 MiB from the desktop app into the laptop app, sends as many bytes over a
 * bare channel, and prints the two medians together. A transfer of 10 MiB on both ways comes first
 * and stays out of the figures. The large file then takes the place of the small one at the same
 * path. The rounds alternate between the ways, so a change in the computer's load tends to touch
 * both.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { fileAddress } from '@marnu/maker-shared/fileAddress'
import { openSession } from '../e2e/support/conversation'
import { attachToApp, launchHost, makeHome } from '../e2e/support/host'
import { linkApps } from '../e2e/support/linkApps'
import { modelServer } from '../e2e/support/modelServer'
import { startCloud } from '../src/main/cloud/testing'
import { openBareChannel } from './support/bareChannel'
import { median, printFigure } from './support/figure'

// How long a large file takes from another computer of the account, against a data channel with nothing around it.

const MIB = 1024 * 1024
const FILE_BYTES = 200 * MIB
const ROUNDS = 3
/** A busy computer measures less often. */
const ENOUGH_MS = 120_000

const cloud = await startCloud()
const model = await modelServer()
const homes = [makeHome(), makeHome()]
try {
  const env = cloud.environment()
  const apps = await Promise.all(homes.map(async (home) => attachToApp(await launchHost(home, { env }))))
  const [desktop, laptop] = await linkApps(cloud, apps, 'ada@example.com')
  if (!desktop || !laptop) throw new Error('two apps are needed')
  const file = path.join(await openSession(desktop, model), 'large.bin')
  // The clock stops before the copy is deleted, so the deletion isn't counted, and the copies
  // don't pile up on the disk. The calls pass different ids: first, round0, round1 and round2.
  const fetchFile = async (id: string) => {
    const started = performance.now()
    const { path: copy } = await laptop.page.evaluate(
      ([id, deviceId, address]) => {
        const { deviceFiles } = (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge
        return deviceFiles.fetch(id, { deviceId, address, name: 'large.bin' })
      },
      [id, desktop.deviceId, fileAddress(file)] as const,
    )
    const time = performance.now() - started
    fs.rmSync(copy)
    return time
  }
  const bare = await openBareChannel()
  // The first one opens the line.
  fs.writeFileSync(file, randomBytes(10 * MIB))
  await fetchFile('first')
  await bare.send(10 * MIB)
  fs.writeFileSync(file, randomBytes(FILE_BYTES))
  const times: [number[], number[]] = [[], []]
  const started = performance.now()
  // The time is checked before a round begins, so a running round is finished and the first one
  // takes place in any case. A slow computer ends up with one or two pairs instead of three.
  for (let round = 0; round < ROUNDS && performance.now() - started < ENOUGH_MS; round++) {
    times[0].push(await fetchFile(`round${round}`))
    times[1].push(await bare.send(FILE_BYTES))
  }
  await bare.close()
  await Promise.all([desktop.quit(), laptop.quit()])
  printFigure('a file of 200 MB from another computer, ms', median(times[0]), median(times[1]), { times: 1.3 })
} finally {
  await Promise.all([cloud.close(), model.close()])
  for (const home of homes) fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)
