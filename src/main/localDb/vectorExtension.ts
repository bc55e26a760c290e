/*
 * Tries to load the extension and reports failures as a status instead of throwing, so the caller
 * can go on without vector search.
 */
import fs from 'node:fs'
import type { Database } from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'

export type VectorStatus =
  | { readonly loaded: true; readonly version: string }
  | { readonly loaded: false; readonly error: string; readonly expectedPath?: string }

/** Loads vector search into a connection. The database works without it, too. */
export function loadSqliteVec(connection: Database, extensionPath: string | undefined): VectorStatus {
  if (!extensionPath) return { loaded: false, error: 'sqlite-vec path not provided' }
  if (!fs.existsSync(extensionPath)) {
    return { loaded: false, error: 'sqlite-vec binary not found at expected path', expectedPath: extensionPath }
  }
  try {
    connection.loadExtension(extensionPath)
    // Shows that the extension's functions really answer on this connection. If this throws, the
    // status is "not loaded", although the file itself was found.
    const version = connection.prepare('SELECT vec_version()').pluck().get()
    return { loaded: true, version: typeof version === 'string' ? version : 'unknown' }
  } catch (error) {
    return { loaded: false, error: errorText(error), expectedPath: extensionPath }
  }
}
