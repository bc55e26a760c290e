/*
 * Makes the OpenFile for a path and connects it to its surroundings while a component shows it.
 * Changes in its folder lead to look, text kept by another window leads to follow, and hiding or
 * leaving the page leads to keep.
 */
import { useEffect, useMemo } from 'react'
import { bridgeOf, hostBridge } from '../../../host'
import { folderOf } from '../filePaths'
import { followFolder } from '../tree/folderChanges'
import type { OpenFile } from './OpenFile'
import { createOpenFile, whileShown } from './openFiles'

/** The file at a path, as long as the view shows it. */
export function useOpenFile(sessionId: string, workdir: string, relPath: string): OpenFile {
  const file = useMemo(() => createOpenFile(sessionId, workdir, relPath), [sessionId, workdir, relPath])
  useEffect(() => {
    const { fileBrowser } = bridgeOf(sessionId)
    void file.load()
    const stops = [
      whileShown(file),
      followFolder(fileBrowser, workdir, (folders) => {
        // A call without a folder list counts as a change anywhere, so the file is looked at then
        // too.
        if (!folders || folders.includes(folderOf(relPath))) void file.look()
      }),
      fileBrowser.unsaved.onKept((kept) => {
        const isOther = kept.windowId !== hostBridge.windowId
        if (isOther && kept.workdir === workdir && kept.relPath === relPath) void file.follow()
      }),
    ]
    const keep = () => void file.keep()
    window.addEventListener('pagehide', keep)
    document.addEventListener('visibilitychange', keep)
    return () => {
      // Switching to another path also passes here, so the file being left is kept before its
      // listeners go.
      keep()
      for (const stop of stops) stop()
      window.removeEventListener('pagehide', keep)
      document.removeEventListener('visibilitychange', keep)
    }
  }, [file, sessionId, workdir, relPath])
  return file
}
