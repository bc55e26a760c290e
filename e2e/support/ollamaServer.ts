/*
 * Runs an HTTP server that keeps its models in one map in memory and sends requests outside
 * `/api/` on to `answers`. A pull streams its progress as JSON lines and enters its model in the
 * map at the end, where the other calls find it. `holdAt` and `finishPulls` let a test stop a pull
 * midway and let it go on. The count of a broken pull stays on disk, so the next pull of that name
 * begins there.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import http, { type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { ModelServer } from './modelServer'

export interface OllamaServer {
  readonly url: string
  readonly models: Map<string, { readonly capabilities: readonly string[]; loadedContext?: number }>
  /** How far downloads come until `finishPulls`; in percent. */
  holdAt: number
  finishPulls(): void
  /** How many bytes each download had when it began. */
  readonly began: number[]
  close(): Promise<void>
}

const SIZE = 4_000_000

/**
 * As much of Ollama as the app asks of it, on loopback; `answers` speaks for its models. Unfinished downloads lie in
 * `modelsFolder`, and "missing" is no model.
 */
export async function ollamaServer(modelsFolder: string, answers?: ModelServer): Promise<OllamaServer> {
  const blobs = path.join(modelsFolder, 'blobs')
  fs.mkdirSync(blobs, { recursive: true })
  let release = () => {}
  let released = new Promise<void>((resolve) => (release = resolve))

  async function pull(name: string, response: ServerResponse): Promise<void> {
    const tell = (line: object) => response.write(`${JSON.stringify(line)}\n`)
    tell({ status: 'pulling manifest' })
    // The status 200 is already sent, so the failure can only be a line of the stream. `began`
    // gets no entry for it.
    if (name === 'missing') return void response.end('{"error":"pull model manifest: file does not exist"}\n')
    const digest = `sha256:${createHash('sha256').update(name).digest('hex')}`
    const partial = path.join(blobs, `${digest.replace(':', '-')}-partial`)
    // The file holds only the number of bytes as text, not the data itself.
    let completed = fs.existsSync(partial) ? Number(fs.readFileSync(partial, 'utf8')) : 0
    ollama.began.push(completed)
    const report = () => tell({ status: `pulling ${digest.slice(7, 19)}`, digest, total: SIZE, completed })
    report()
    while (completed < SIZE && !response.destroyed) {
      // With `holdAt` 50 the pull waits at 2,000,000 bytes, after ten steps of 200,000. With 100
      // it never waits, as the loop ends at `SIZE`. A client that leaves ends the wait too.
      if (completed >= (SIZE * ollama.holdAt) / 100) await Promise.race([released, closing(response)])
      if (response.destroyed) return
      completed += SIZE / 20
      fs.writeFileSync(partial, String(completed))
      report()
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    fs.rmSync(partial, { force: true })
    ollama.models.set(name, { capabilities: ['completion', 'tools'] })
    tell({ status: 'verifying sha256 digest' })
    response.end('{"status":"success"}\n')
  }

  const server = http.createServer(async (request, response) => {
    let text = ''
    for await (const part of request) text += part
    const json = (status: number, value: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    const { url = '' } = request
    if (!url.startsWith('/api/')) return passOn(answers, request, text, response)
    const { model = '', keep_alive } = text ? JSON.parse(text) : {}
    const known = ollama.models.get(model)
    if (url === '/api/version') return json(200, { version: '0.14.2' })
    if (url === '/api/tags') {
      return json(200, { models: [...ollama.models.keys()].map((name) => ({ name, size: SIZE, digest: name })) })
    }
    if (url === '/api/ps') {
      const loaded = [...ollama.models].filter(([, { loadedContext }]) => loadedContext)
      return json(200, { models: loaded.map(([name, { loadedContext }]) => ({ name, context_length: loadedContext })) })
    }
    if (url === '/api/pull') {
      response.writeHead(200, { 'content-type': 'application/x-ndjson' })
      return pull(model, response)
    }
    // Calls above this line need no existing model; show, delete and chat do.
    if (!known) return json(404, { error: `model '${model}' not found` })
    if (url === '/api/show') {
      return json(200, { capabilities: known.capabilities, model_info: { 'qwen3.context_length': 131_072 } })
    }
    if (url === '/api/delete') ollama.models.delete(model)
    // A `keep_alive` of 0 unloads the model: its context becomes 0, and `/api/ps` leaves it out.
    if (url === '/api/chat') known.loadedContext = keep_alive === 0 ? 0 : 65_536
    return json(200, {})
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  const ollama: OllamaServer = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    models: new Map(),
    holdAt: 100,
    began: [],
    // Waiting pulls go on only after this function has returned, so they already see `holdAt` at
    // 100. The new promise lets a later `holdAt` hold pulls again.
    finishPulls() {
      release()
      ollama.holdAt = 100
      released = new Promise<void>((resolve) => (release = resolve))
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        // Without this, a held download would keep its connection open and `close` would wait for
        // it.
        server.closeAllConnections()
      }),
  }
  return ollama
}

const closing = (response: ServerResponse) => new Promise((resolve) => response.once('close', resolve))

async function passOn(
  model: ModelServer | undefined,
  { method = 'GET', url = '' }: http.IncomingMessage,
  text: string,
  response: ServerResponse,
): Promise<void> {
  if (!model) return void response.writeHead(404).end()
  // `fetch` refuses a GET with a body, so an empty one is left out.
  const init = { method, headers: { 'content-type': 'application/json' }, ...(text ? { body: text } : {}) }
  const answer = await fetch(`${model.url}${url}`, init)
  response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? '' })
  for await (const part of answer.body ?? []) response.write(part)
  response.end()
}
