import { type JsonRecord, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'

const plain = (name: unknown): string => (typeof name === 'string' ? name.trim().toLowerCase() : '')

/** The one installed program of this name, as the system knows it. */
export function exactInstalledAppBundle(name: string, listing: JsonRecord): string | undefined {
  const found = recordsIn(listing.apps).filter((app) => plain(app.name) === plain(name))
  return found.length === 1 ? textOf(found[0]?.bundle_id) : undefined
}

/** The windows of the one process that has this name. */
export function exactRunningApp(name: string, listing: JsonRecord) {
  const windows = recordsIn(listing.windows).filter(({ pid, process, app_name }) => {
    const isPid = Number.isSafeInteger(pid) && Number(pid) > 0
    return isPid && plain(recordOf(process).name ?? app_name) === plain(name)
  })
  const pids = new Set(windows.map(({ pid }) => Number(pid)))
  const [pid] = pids
  return pid !== undefined && pids.size === 1 ? { pid, windows } : undefined
}

/** Of everything that runs only what has windows or can be started is of use. */
export function usefulApps(listing: JsonRecord): readonly JsonRecord[] {
  const named = new Set<unknown>()
  return recordsIn(listing.apps).flatMap((app) => {
    const { name, pid, running, launch_path, bundle_id, windows } = app
    if (Array.isArray(windows) && windows.length) return [{ name, running, pid, windows }]
    // A program can have many processes.
    if ((!launch_path && !bundle_id) || named.has(name)) return []
    named.add(name)
    return [{ name, running }]
  })
}
