// As much of llama.cpp's server as the app asks of it, started as a program: it runs the models of its preset file.
import fs from 'node:fs'
import http from 'node:http'

/**
 * The value is the argument after the name. A name that isn't there gives the first argument, the
 * path of Node, so the preset, host and port must all be passed.
 */
const option = (name) => process.argv[process.argv.indexOf(`--${name}`) + 1]
const loaded = new Set()
/**
 * The file is read anew for each use, so a changed preset counts without a restart. A line
 * `[tiny]` gives the model `tiny`.
 */
const readModels = () =>
  [...fs.readFileSync(option('models-preset'), 'utf8').matchAll(/^\[(.+)\]$/gm)].map(([, id]) => id)

const server = http.createServer(async (request, response) => {
  let text = ''
  for await (const part of request) text += part
  const json = (status, value) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
  const { pathname } = new URL(request.url, 'http://llama')
  const { model } = text ? JSON.parse(text) : {}
  if (pathname === '/health') return json(200, { status: 'ok' })
  if (pathname === '/models') {
    const status = (id) => ({ value: loaded.has(id) ? 'loaded' : 'unloaded' })
    return json(200, { data: readModels().map((id) => ({ id, status: status(id) })) })
  }
  // A request without a model is refused here as well.
  if (!readModels().includes(model)) return json(400, { error: { message: `model '${model}' not found` } })
  // Whatever else names a model loads it, a chat too, so the list then shows it as loaded.
  if (pathname === '/models/unload') loaded.delete(model)
  else loaded.add(model)
  if (!pathname.endsWith('/chat/completions')) return json(200, { success: true })
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  const chunk = (delta, finish_reason = null) =>
    response.write(`data: ${JSON.stringify({ id: 'c1', model, choices: [{ index: 0, delta, finish_reason }] })}\n\n`)
  // The text comes in one piece, and the reason for the end in a piece of its own, before the
  // closing mark.
  chunk({ role: 'assistant', content: 'Hello from this computer.' })
  chunk({}, 'stop')
  response.end('data: [DONE]\n\n')
})
server.listen(Number(option('port')), option('host'))
