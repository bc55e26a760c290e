/*
 * Runs the start in a fixed order: the optional instance record, the status that publishes to it,
 * then the main module, which gets that status. Without a record the start goes on all the same,
 * but a failure to load or bootstrap is noted and thrown on.
 */
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import { beginDesktopDevInstance, type DesktopDevInstanceOptions } from './devInstance'
import { createDesktopStartupStatus, type DesktopStartupStatus } from './startupStatus'

interface HostMainModule {
  bootstrapHost(status: DesktopStartupStatus): Promise<void>
}

export interface DispatchOptions {
  readonly loadMain: () => Promise<HostMainModule>
  /** For runs whose start the developers' tools follow. */
  readonly devInstance?: () => Promise<DesktopDevInstanceOptions>
  readonly onWillQuit: (listener: () => void) => unknown
}

/** The start of the host, up to its one list of subsystems. */
export async function dispatch(options: DispatchOptions): Promise<void> {
  const record = options.devInstance && (await beginInstance(options.devInstance))
  if (record) {
    // Both events may come; the second removal does nothing.
    process.once('exit', record.remove)
    options.onWillQuit(record.remove)
  }
  const status = createDesktopStartupStatus(record)
  try {
    // Loaded inside the try, so that a module that fails to load is recorded too.
    const main = await options.loadMain()
    await main.bootstrapHost(status)
  } catch (error) {
    // Ignored if the status has already settled, so an earlier, more specific failure stays in the
    // record.
    status.markDesktopDevStartupFailed('STARTUP_FAILED', errorText(error))
    throw error
  }
}

async function beginInstance(options: () => Promise<DesktopDevInstanceOptions>) {
  try {
    return await beginDesktopDevInstance(options)
  } catch (error) {
    createLogger('startup').warn('no instance record', error)
    return undefined
  }
}
