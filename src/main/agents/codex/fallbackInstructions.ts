/*
 * Learns what Codex would tell an unknown model by standing in for that model's provider. A
 * short-lived server on loopback waits for the request, a read-only, ephemeral thread is pointed
 * at it, and one turn makes Codex send it. The server has to listen before the thread starts,
 * because its port is part of the thread's configuration.
 */
import http from 'node:http'
import { json } from 'node:stream/consumers'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { AppServerHost } from './appServer/appServerHost'
import type { CodexThread } from './appServer/protocol'

const ASK_LIMIT_MS = 15_000

/** What Codex tells a model that it doesn't know stands only in its requests: lets it ask one that isn't there. */
export async function readFallbackInstructions(host: AppServerHost, cwd: string): Promise<string> {
  const server = http.createServer()
  const asked = new Promise<unknown>((resolve, reject) => {
    server.on('request', (request, response) => {
      // The first body settles the promise, so later requests and the time limit change nothing.
      // The answer is a 400 because only the question is wanted.
      json(request).then(resolve, reject)
      response.writeHead(400).end('{}')
    })
    setTimeout(() => reject(new Error('Codex did not ask')), ASK_LIMIT_MS).unref()
  })
  const port = await listenOnLoopback(server)
  const provider = { name: 'Nobody', base_url: `http://127.0.0.1:${port}`, wire_api: 'responses' }
  const retries = { request_max_retries: 0, stream_max_retries: 0, supports_websockets: false }
  try {
    const { thread } = await host.request<{ thread: CodexThread }>('thread/start', {
      cwd,
      ephemeral: true,
      model: 'unknown',
      modelProvider: 'nobody',
      approvalPolicy: 'never',
      sandbox: 'read-only',
      config: {
        model_providers: { nobody: { ...provider, ...retries } },
        projects: { [cwd]: { trust_level: 'untrusted' } },
        tools: { update_plan: { enabled: true } },
        thread_unload_delay_secs: 0,
      },
    })
    await host.request('turn/start', { threadId: thread.id, input: [{ type: 'text', text: '-', text_elements: [] }] })
    const instructions = firstText(await asked)
    await host.request('thread/unsubscribe', { threadId: thread.id })
    if (!instructions) throw new Error('Codex gave no instructions')
    return instructions
  } finally {
    // This stops new connections but leaves requests that are still open; the next call ends
    // those.
    server.close()
    server.closeAllConnections()
  }
}

function firstText(request: unknown): string | undefined {
  if (!isRecord(request)) return undefined
  const { instructions, input } = request
  const first: unknown = Array.isArray(input) ? input[0] : undefined
  const part: unknown = isRecord(first) && Array.isArray(first.content) ? first.content[0] : undefined
  // The instructions field goes first. Otherwise the first content part of the first input item
  // counts, and a request of another shape gives undefined.
  return textOf(instructions) ?? (isRecord(part) ? textOf(part.text) : undefined)
}
