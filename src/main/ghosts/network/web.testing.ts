/*
 * Sets up what the network tests share: a web of a real server behind a real proxy, a plug-in to
 * ask with, and slots that can be called without a page. `openWeb` gives the `ask` that
 * `addNetworkSlot` takes, and `openSlots` gives the slots to add to and a `send` that calls them.
 */
import type { RequestListener } from 'node:http'
import os from 'node:os'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { onTestFinished } from 'vitest'
import type { LookupAll } from '../../foundation/addresses'
import { createNetwork } from '../../foundation/network'
import { testCertificate } from '../../foundation/network/testCertificate'
import { startHttpProxy, startTarget } from '../../foundation/network/testServers'
import type { GhostSlot, GhostSlots, InstalledGhost } from '../types'
import { createNamedHostRequests } from './requests'

/**
 * `refusePrivate` lets a failed lookup pass, so the test hosts are still reached through the
 * proxy.
 */
const nobodyKnows: LookupAll = () => Promise.reject(new Error('ENOTFOUND'))

/** The hosts "service.test" and "other.test", behind a proxy as most companies have one. */
export async function openWeb(answer: RequestListener, lookupFn = nobodyKnows) {
  const { port, seen } = await startHttpProxy(await startTarget(answer, true))
  const network = createNetwork({
    userDataDir: os.tmpdir(),
    env: { HTTPS_PROXY: `http://127.0.0.1:${port}` },
    extraCertificates: [testCertificate],
  })
  // Needs a running test, so call `openWeb` inside one.
  onTestFinished(() => network.dispose())
  return { ask: createNamedHostRequests(network, lookupFn), network, seen }
}

/**
 * A field given here replaces the default as a whole.
 */
export function ghostWith(manifest: Partial<GhostManifest> = {}): InstalledGhost {
  return {
    ...{ key: '_root__probe', dir: '/nowhere', enabled: true, builtin: false, namespace: null, revision: '1' },
    manifest: { schemaVersion: 3, id: 'probe', name: 'Probe', version: '1.0.0', ...manifest },
    trust: { level: 'unverified', publisherSigned: false, publisherVerified: false, reviewed: false },
  }
}

/** What a plug-in's logic can ask, without the page that it runs in. */
export function openSlots() {
  const slots = new Map<string, GhostSlot>()
  const adding: GhostSlots = { add: (type, slot) => void slots.set(type, slot) }
  return {
    slots: adding,
    // Gives `undefined` where no slot of that type was added. The signal is new and never aborts.
    async send(ghost: InstalledGhost, message: SlotMessage): Promise<SlotAnswer> {
      return slots.get(message.type)?.({ ghost, message, signal: new AbortController().signal })
    },
  }
}

interface SlotMessage {
  readonly type: string
  readonly [field: string]: unknown
}

// biome-ignore lint/suspicious/noExplicitAny: a plug-in takes what comes
export type SlotAnswer = any
