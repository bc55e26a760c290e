import fs from 'node:fs/promises'
import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { RenewableEntry } from './desktopFile'
import { mayRenew, type StartCommand } from './startCommand'

/** A command that is a link to the script which starts the app. */
export function linkEntry(link: string, start: StartCommand): RenewableEntry {
  const target = () => fs.readlink(link).catch(() => '') // nothing is there, or something else
  const isOn = async () => (await target()) === start.script
  async function write(): Promise<void> {
    const draft = `${link}.${process.pid}`
    await fs.symlink(start.script, draft)
    await fs.rename(draft, link)
  }
  return {
    isOn,
    async set(wanted) {
      if (wanted === (await isOn())) return // what leads elsewhere is not ours to remove
      if (!wanted) return fs.unlink(link)
      await fs.mkdir(path.dirname(link), { recursive: true })
      const present = await fs.lstat(link).catch(() => null)
      // A program of the user's own stays; a link only leads somewhere else.
      if (present && !present.isSymbolicLink()) throwIpcError('ALREADY_EXISTS', `${link} is there and is no link`)
      await write()
    },
    async renew() {
      const script = await target()
      const isAnEarlierOne =
        script !== start.script && script.endsWith(path.join('scripts', path.basename(start.script)))
      if (isAnEarlierOne && (await mayRenew(script, start))) await write()
    },
  }
}
