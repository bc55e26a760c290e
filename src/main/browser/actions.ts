import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { ActionHandler } from './calls'
import type { PageActionName } from './engine/pageActions'
import type { PageFields } from './engine/protocol'
import type { EngineProcess } from './engineProcess'
import { keepPicture, type SessionFolders, saveDownload, withAllowedFiles } from './sessionFiles'
import type { BrowserCaller, BrowserRuntimeRequest } from './types'

export interface ActionsOptions {
  readonly engine: Pick<EngineProcess, 'ask'>
  /** The tab that a request names, with its page open. */
  readonly pageOf: (request: BrowserRuntimeRequest, caller: BrowserCaller) => Promise<string>
  /** What the browser is to load for what was typed. */
  readonly servedAddress: (sessionId: string, typed: string) => Promise<string>
  /** Whose files may go to pages and come from them. */
  readonly foldersOf: (caller: BrowserCaller) => SessionFolders
}

/** They need nothing but the page. */
const PLAIN: readonly PageActionName[] = [
  ...(['describe', 'snapshot', 'console', 'requests', 'responseBody', 'wait', 'dialog', 'downloads'] as const),
  ...(['secretFields', 'geolocation', 'locale', 'timezone', 'device', 'cookie', 'storage'] as const),
]

/** What is done on the page of a tab. */
export function createPageActions(options: ActionsOptions): Readonly<Record<string, ActionHandler>> {
  const { engine, pageOf, servedAddress, foldersOf } = options
  async function run(
    action: PageActionName,
    request: BrowserRuntimeRequest,
    caller: BrowserCaller,
  ): Promise<PageFields> {
    const tabId = await pageOf(request, caller)
    const { action: _, targetId: __, profile: ___, ...fields } = request
    return { targetId: tabId, tabId, ...(await engine.ask('run', { tabId, action, fields })) }
  }

  const withFiles = (fields: PageFields, caller: BrowserCaller) => withAllowedFiles(fields, foldersOf(caller))

  async function picture(action: 'screenshot' | 'pdf', request: BrowserRuntimeRequest, caller: BrowserCaller) {
    const { data, ...about } = await run(action, request, caller)
    const bytes = data as Uint8Array
    const kept = await keepPicture(bytes, String(about.mimeType), foldersOf(caller))
    return { ...about, ...kept, data: Buffer.from(bytes).toString('base64'), bytes: bytes.length }
  }

  return {
    ...Object.fromEntries(
      PLAIN.map((action): [string, ActionHandler] => [action, (request, caller) => run(action, request, caller)]),
    ),
    async navigate(request, caller) {
      const url = textOf(request.url)
      if (!url?.trim()) throw new Error('url required')
      const tabId = await pageOf(request, caller)
      const timeoutMs = typeof request.timeoutMs === 'number' ? { timeoutMs: request.timeoutMs } : {}
      const facts = await engine.ask('navigate', {
        tabId,
        url: await servedAddress(caller.sessionId, url),
        ...timeoutMs,
      })
      return engine.ask('hide', { tabId, ...facts })
    },
    screenshot: (request, caller) => picture('screenshot', request, caller),
    pdf: (request, caller) => picture('pdf', request, caller),
    async act(request, caller) {
      const act = isRecord(request.request) ? request.request : undefined
      if (!act) throw new Error('request required')
      const targetId = request.targetId ?? textOf(act.targetId)
      const wanted = { ...request, ...(targetId && { targetId }), request: await withFiles(act, caller) }
      const { targetId: _, tabId: __, ...answer } = await run('act', wanted, caller)
      return answer
    },
    upload: async (request, caller) => run('upload', { ...request, ...(await withFiles(request, caller)) }, caller),
    fileChooser: async (request, caller) =>
      run('fileChooser', { ...request, ...(await withFiles(request, caller)) }, caller),
    async download(request, caller) {
      const { path: wanted, ...click } = request
      const file = (await run('download', click, caller)) as unknown as {
        readonly url: string
        readonly suggestedFilename: string
        readonly path: string
        readonly bytes: number
      }
      const { url, suggestedFilename, bytes } = file
      const path = typeof wanted === 'string' ? await saveDownload(file, wanted, caller.workingDir) : file.path
      return { url, suggestedFilename, path, bytes }
    },
  }
}
