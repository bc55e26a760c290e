/*
 * Sets up a linked computer for tests with the real device files on top of it, in a folder of its
 * own. Dialogs, staging of attached files and access to the cloud are small functions given in
 * here, and the computer's router carries what is pushed to its windows. Callers must `stop` it,
 * which ends the transfers before the folder is removed.
 */
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { TestCloud } from '../../cloud/testing'
import { createPathGuard } from '../../foundation/requests/pathGuard'
import { makeTestDir } from '../../foundation/testProcesses'
import { createMediaFiles } from '../../media/mediaStore'
import { startLinkedComputer } from '../testing/linkedComputer'
import type { MemoryClient } from '../testing/memoryLine'
import { createDeviceFiles, type DeviceFilesOptions } from '.'

interface FilesComputerOptions {
  readonly client: MemoryClient
  readonly cloud: TestCloud
  /** Left out, no direct line can be opened. */
  readonly line?: { readonly shell: DeviceFilesOptions['shell']; readonly script: string }
  /** Answers the question where to save. */
  readonly saveTo?: () => string | null
}

/** A linked computer that gives and takes files. */
export async function startFilesComputer({ client, cloud, line, saveTo = () => null }: FilesComputerOptions) {
  const computer = startLinkedComputer({ client })
  await computer.begun
  const home = makeTestDir()
  const [folder, attached, secrets] = ['device-files', 'attached', 'secrets'].map((name) => path.join(home, name))
  if (!folder || !attached || !secrets) throw new Error('no folders')
  mkdirSync(attached)
  mkdirSync(secrets)
  // The first person of the cloud is used again, so computers that share a cloud belong to the
  // same one.
  const person = cloud.state.people[0] ?? cloud.state.addPerson('ada@example.com')
  const authorization = `Bearer ${cloud.state.issueAccess(person)}`
  const files = createMediaFiles(home)
  // Without a shell, opening a page is rejected, so no direct line comes about.
  const noLines = () => Promise.reject(new Error('there is no browser'))
  const shell = line?.shell ?? { linePages: { open: noLines }, sites: { open: () => '', close() {}, forget() {} } }
  const link = { name: 'device-link:invoke' } as never
  const deviceFiles = await createDeviceFiles({
    shell: { ...shell, dialogs: { saveFile: async () => saveTo() } as never, paths: { downloads: home } },
    router: computer.router,
    owner: { push: (channel, payload) => computer.router.push(channel, payload) },
    linePage: line?.script ?? '',
    // With no servers given, direct lines have to do with the addresses that the two ends find
    // themselves.
    iceServers: () => [],
    invoke: (...asked) => (computer.ask as (...args: unknown[]) => Promise<unknown>)(link, ...asked),
    async askStore(name, { method = 'GET', body }) {
      // For a request without a body `JSON.stringify` gives undefined, and `fetch` then sends
      // none, as a GET requires.
      const answer = await fetch(`${cloud.urls.global}${name}`, {
        ...{ method, headers: { authorization }, body: JSON.stringify(body) },
      })
      // `fetch` does not reject on an error status, so it is turned into an error here.
      if (!answer.ok) throw new Error(`the cloud answers ${answer.status}`)
      return answer.json()
    },
    fetch,
    isPathAllowed: createPathGuard([secrets], home),
    media: { files, keepAttached: files.keep },
    async stageFile(name, _size, copyTo) {
      // Only the last part of the name counts: `../../evil.pdf` would land as `evil.pdf` in the
      // attached folder.
      const place = path.join(attached, path.basename(name))
      await copyTo(place)
      return { path: place }
    },
    async removeStaged(files) {
      for (const file of files) rmSync(file)
    },
    folder,
    retryDelayMs: 20,
    lineWaitMs: 60_000,
  })
  // Folders are walked to their depth, and `leftovers` then keeps the files alone. Files that
  // arrived properly in the attached folder are in its result too.
  const namesIn = (place: string) => readdirSync(place, { recursive: true, withFileTypes: true })
  return Object.assign(computer, {
    ...{ home, attached, secrets, files, deviceFiles },
    /** What a transfer that has ended may not leave behind. */
    leftovers: () => [folder, attached].flatMap((place) => namesIn(place).filter((entry) => entry.isFile())),
    async stop(): Promise<void> {
      // The transfers end first, as they still work in the folder that is removed below.
      await deviceFiles.dispose()
      computer.end()
      rmSync(home, { recursive: true, force: true })
    },
  })
}

export type FilesComputer = Awaited<ReturnType<typeof startFilesComputer>>
