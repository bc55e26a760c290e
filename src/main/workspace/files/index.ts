/*
 * Receives the renderer's requests about files, checks their arguments and hands them to the parts
 * that do the work. Requests within a working directory pass through requirePlace, which yields a
 * resolved directory that the path guard has allowed; the path below it travels separately and is
 * confined further on. Searches, watches and kept unsaved texts also need the calling window, so
 * those handlers first assert who is calling. One confinement is shared by the listing, the entry
 * operations and the text files. The caller has to run dispose to end the handlers, the viewer and
 * the watcher host client.
 */
import path from 'node:path'
import { fileBrowserChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Shell } from '../../../shell/types'
import type { Accounts } from '../../accounts'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import { PATH_REFUSED_TEXT, type PathGuard } from '../../foundation/requests'
import { assertTrustedAppRendererEvent, type Router } from '../../foundation/router'
import { assertInsideWorkdir, createConfinement } from './confinement'
import { serveDiagramViewer } from './diagramViewer'
import { withFileFaults } from './fileFaults'
import { createEntryOperations } from './folderEntries'
import { createFolderLister } from './folderListing'
import { listPickerFolder, makePickerFolder, statPickerPath, withHome } from './folderPicker'
import { createIgnoreMatchers } from './ignoreMatcher'
import { readSheetPreview } from './sheetPreview'
import { createTextFiles } from './textFiles'
import { createOwnersUnsavedTexts } from './unsavedTexts'
import { startWatcherHost } from './watching/startWatcherHost'
import { createWatcherHostClient } from './watching/watcherHostClient'
import { createWindowSearches } from './windowSearches'
import { createWindowWatches } from './windowWatches'

export interface FileBrowserOptions {
  readonly shell: Pick<Shell, 'startHelper' | 'opener' | 'paths' | 'bridge'>
  readonly router: Pick<Router, 'serve' | 'push' | 'pushTo'>
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerDir'>
  readonly isPathAllowed: PathGuard
}

const MAX_PATH = 4096
const MAX_QUERY = 2000

/** The files of working directories, as the panel beside a session shows, changes and follows them. */
export function createFileBrowser({ shell, router, accounts, isPathAllowed }: FileBrowserOptions) {
  const log = createLogger('file-browser')
  const confinement = createConfinement(isPathAllowed)
  const listFolder = createFolderLister(confinement, createIgnoreMatchers())
  const entries = createEntryOperations(confinement, shell.opener, log)
  const texts = createTextFiles(confinement)
  const watcherHostClient = createWatcherHostClient(() => startWatcherHost(shell), createLogger('watcher-host'))
  const watches = createWindowWatches(watcherHostClient, router)
  const searches = createWindowSearches(router, isPathAllowed)
  const unsaved = createOwnersUnsavedTexts(accounts)

  // The home folder is put in before the guard is asked, so the guard judges the same full path
  // that is used afterwards. "~/notes" is checked as a path below the home folder, not as a folder
  // named "~".
  function requirePath(value: unknown, name: string): string {
    const place = withHome(requireString(value, name, { maxLength: MAX_PATH }))
    if (!isPathAllowed(place)) throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
    return place
  }
  function requirePlace(value: unknown) {
    const request = requireObject(value, 'place')
    if (typeof request.remoteHostId === 'string') {
      throwIpcError('UNSUPPORTED_CAPABILITY', 'files of SSH hosts can’t be reached')
    }
    const workdir = requireString(request.workdir, 'workdir', { maxLength: MAX_PATH })
    // This has to come before requirePath, which would resolve a relative name against the folder
    // the process runs in and so turn it into some unrelated absolute path. "~/work" is refused
    // here too, although requirePath alone could expand it.
    if (!path.isAbsolute(workdir)) throwIpcError('INVALID_PARAMS', 'workdir must be an absolute path')
    return { request, workdir: requirePath(workdir, 'workdir') }
  }
  // An empty path is let through, since it stands for the working directory itself. Nothing here
  // looks for ".." steps; that is left to the confinement or to assertInsideWorkdir.
  const requireRelative = (value: unknown, name: string) =>
    requireString(value, name, { allowEmpty: true, maxLength: MAX_PATH })
  function requireEntry(value: unknown) {
    const { request, workdir } = requirePlace(value)
    return { request, workdir, relPath: requireRelative(request.relPath, 'relPath') }
  }
  // The standard applies to undefined alone. A null goes on to requireBoolean like a given value.
  const optionalBoolean = (value: unknown, name: string, standard: boolean) =>
    value === undefined ? standard : requireBoolean(value, name)
  // Null is a value of its own and is passed on as such, not treated as a missing argument.
  const requireVersion = (value: unknown) => (value === null ? null : requireString(value, 'version'))
  // Empty text is allowed, as a user may well clear a whole file.
  const requireText = (value: unknown, name: string) => requireString(value, name, { allowEmpty: true })
  const requireUnsaved = (value: unknown) => {
    const { text, version } = requireObject(value, 'unsaved')
    return { text: requireText(text, 'text'), version: requireVersion(version) }
  }

  const stop = router.serve(fileBrowserChannels, {
    fileBrowser: {
      listDir(_caller, folder) {
        const { request, workdir, relPath } = requireEntry(folder)
        const options = {
          hideIgnored: optionalBoolean(request.hideIgnored, 'hideIgnored', true),
          hideMetaFiles: optionalBoolean(request.hideMetaFiles, 'hideMetaFiles', true),
          docMode: optionalBoolean(request.docMode, 'docMode', false),
        }
        // The arguments are read before withFileFaults begins, so that it wraps the work on the
        // disk and not the refusal of a bad request.
        return withFileFaults(() => listFolder(workdir, relPath, options))
      },
      stat(_caller, entry) {
        const { workdir, relPath } = requireEntry(entry)
        return withFileFaults(() => entries.stat(workdir, relPath))
      },
      readFile(_caller, file) {
        const { workdir, relPath } = requireEntry(file)
        return withFileFaults(() => texts.readFile(workdir, relPath))
      },
      writeFile(_caller, file) {
        const { request, workdir, relPath } = requireEntry(file)
        const content = requireText(request.content, 'content')
        const version = requireVersion(request.version)
        return withFileFaults(() => texts.writeFile(workdir, relPath, content, version))
      },
      createFile(_caller, entry) {
        const { workdir, relPath } = requireEntry(entry)
        return withFileFaults(() => entries.createFile(workdir, relPath))
      },
      createFolder(_caller, entry) {
        const { workdir, relPath } = requireEntry(entry)
        return withFileFaults(() => entries.createFolder(workdir, relPath))
      },
      renameEntry(_caller, entry) {
        const { request, workdir } = requirePlace(entry)
        // Both names are read before anything is renamed, so a bad "to" can't leave the work half
        // done.
        const [from, to] = [requireRelative(request.from, 'from'), requireRelative(request.to, 'to')]
        return withFileFaults(async () => {
          const info = await entries.renameEntry(workdir, from, to)
          // Unsaved texts are kept under the full path, so they have to follow the file: in /w,
          // renaming a.ts to b.ts moves the text from /w/a.ts to /w/b.ts. This runs after the
          // rename, because a rename that fails must leave the text where it was.
          const [former, now] = [from, to].map((relPath) => path.join(workdir, assertInsideWorkdir(workdir, relPath)))
          // The file has its new name all the same.
          if (former && now) await unsaved.move(former, now).catch((error) => log.warn('unsaved text stays', { error }))
          return info
        })
      },
      removeEntry(_caller, entry) {
        const { request, workdir, relPath } = requireEntry(entry)
        // Without the flag the request counts as one that is not for good, so a caller has to ask
        // for that explicitly.
        const forGood = optionalBoolean(request.forGood, 'forGood', false)
        return withFileFaults(() => entries.removeEntry(workdir, relPath, forGood))
      },
      watch(caller, place) {
        assertTrustedAppRendererEvent(caller)
        return withFileFaults(() => watches.watch(caller.window, requirePlace(place).workdir))
      },
      unwatch(caller, place) {
        assertTrustedAppRendererEvent(caller)
        // The directory goes through the same steps as in watch. "/w" and "/w/" both resolve to
        // "/w", so either spelling ends a watch that the other began.
        watches.unwatch(caller.window, requirePlace(place).workdir)
      },
      search(caller, search) {
        assertTrustedAppRendererEvent(caller)
        const { request, workdir } = requirePlace(search)
        // The handler returns nothing, so matches are no part of this call's answer. The searchId
        // is chosen by the caller, which names the search by it again in cancelSearch.
        searches.start(caller.window, {
          workdir,
          searchId: requireString(request.searchId, 'searchId', { maxLength: 100 }),
          query: requireString(request.query, 'query', { maxLength: MAX_QUERY }),
          matchCase: requireBoolean(request.matchCase, 'matchCase'),
          wholeWord: requireBoolean(request.wholeWord, 'wholeWord'),
          isRegex: requireBoolean(request.isRegex, 'isRegex'),
        })
      },
      cancelSearch(caller, searchId) {
        assertTrustedAppRendererEvent(caller)
        searches.cancel(caller.window, requireString(searchId, 'searchId'))
      },
      readSheet(_caller, file) {
        // A sheet is named by its full path and not within a working directory, so here the path
        // guard is the check that applies, not assertInsideWorkdir.
        const place = requirePath(requireObject(file, 'file').filePath, 'filePath')
        return withFileFaults(() => readSheetPreview(place, shell.paths.workers))
      },
      unsaved: {
        read(_caller, file) {
          const { workdir, relPath } = requireEntry(file)
          // The key is built just as in keep and renameEntry. If one of them built it differently,
          // a kept text would no longer be found.
          return unsaved.read(path.join(workdir, assertInsideWorkdir(workdir, relPath)))
        },
        async keep(caller, file) {
          assertTrustedAppRendererEvent(caller)
          const { request, workdir, relPath } = requireEntry(file)
          const place = path.join(workdir, assertInsideWorkdir(workdir, relPath))
          // Null is handed on in place of a text, while anything else must be an object with a
          // text and a version. The push below waits for this, so a text that could not be kept is
          // not announced.
          await unsaved.keep(place, request.unsaved === null ? null : requireUnsaved(request.unsaved))
          const { onKept } = fileBrowserChannels.fileBrowser.unsaved
          // The id of the window that sent the text goes along, so a receiver can tell its own
          // change from that of another window.
          router.push(onKept, { workdir, relPath, windowId: caller.window.id })
        },
      },
    },
    fsBrowse: {
      // These three need no withFileFaults, since the picker's functions turn their own disk
      // errors into IPC errors.
      listDir: (_caller, folder) => listPickerFolder(requirePath(requireObject(folder, 'folder').path, 'path')),
      statPath: (_caller, entry) => statPickerPath(requirePath(requireObject(entry, 'entry').path, 'path')),
      mkdirP: (_caller, folder) => makePickerFolder(requirePath(requireObject(folder, 'folder').path, 'path')),
    },
  })

  const stopViewer = serveDiagramViewer(shell)

  return {
    // The handlers go first, so that no new request starts a search or a watch during the
    // shutdown. The watcher host client goes last, because the watches work through it.
    dispose() {
      stop()
      stopViewer()
      searches.dispose()
      watches.dispose()
      watcherHostClient.dispose()
    },
  }
}
