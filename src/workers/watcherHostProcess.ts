import { createRequire } from 'node:module'
import { createFolderWatches, type Subscribe } from '../main/workspace/files/watching/folderWatches'
import { WATCHER_MODULE_VARIABLE, type WatcherRequest } from '../main/workspace/files/watching/watcherProtocol'

// The process that watches working directories: its native module can take no more than this process down.
const load = createRequire(import.meta.url)
const watcher = load(process.env[WATCHER_MODULE_VARIABLE] ?? '@parcel/watcher') as { readonly subscribe: Subscribe }
const watches = createFolderWatches(watcher.subscribe, (report) => process.send?.(report))
process.on('message', (request) => watches(request as WatcherRequest))
process.on('disconnect', () => process.exit())
