// As much of LM Studio as the app asks of it: its command "lms", and the server that the command starts and ends.
import { spawn } from 'node:child_process'
import http from 'node:http'

const port = Number(process.env.TOVRA_LMSTUDIO_PORT)
const address = `http://127.0.0.1:${port}`
/**
 * `lms server start` gives "server" and "start". Only the order counts then; `serve` is the word
 * with which this program starts itself as the server.
 */
const [what, order] = process.argv.slice(2)

/** By the model's key, the context that it was loaded with. */
const loaded = new Map()
/**
 * The two differ in whether they can use tools, so the app can be seen to tell them apart.
 */
const models = [
  { key: 'qwen/qwen3-8b', display_name: 'Qwen3 8B', capabilities: { vision: false, trained_for_tool_use: true } },
  { key: 'old/talker', display_name: 'Talker', capabilities: { vision: false, trained_for_tool_use: false } },
]

async function answer(request, response) {
  let text = ''
  for await (const part of request) text += part
  const json = (status, value) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
  const body = text ? JSON.parse(text) : {}
  // The process ends only once the answer is out, so the command that asked for the stop gets its
  // reply.
  if (request.url === '/stop') return json(200, {}).on('finish', () => process.exit())
  if (request.url === '/api/v1/models/load') {
    // The model's key serves as the id of its instance too, which is why unloading can delete by
    // `instance_id`.
    loaded.set(body.model, body.context_length)
    return json(200, { type: 'llm', instance_id: body.model, status: 'loaded' })
  }
  if (request.url === '/api/v1/models/unload') {
    loaded.delete(body.instance_id)
    return json(200, { instance_id: body.instance_id })
  }
  if (request.url === '/api/v1/models') {
    const instances = (key) => (loaded.has(key) ? [{ id: key, config: { context_length: loaded.get(key) } }] : [])
    const shared = { type: 'llm', size_bytes: 5e9, max_context_length: 131_072 }
    const listed = models.map((model) => ({ ...model, ...shared, loaded_instances: instances(model.key) }))
    // The last entry is no chat model and lacks the fields that the others share.
    return json(200, { models: [...listed, { type: 'embedding', key: 'nomic', loaded_instances: [] }] })
  }
  // A model that nobody has loaded gets as much context as a chat needs.
  const context = loaded.get(body.model) ?? 4096
  // A model that isn't loaded has 4096 and is refused. Loaded with 40000, it answers "Hello with
  // 40000 tokens.", so a test can read from the chat which context the app had asked for.
  if (context < 32_000) return json(400, { error: { message: 'the prompt is greater than the context length' } })
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  const chunk = (delta, finish_reason = null) =>
    response.write(
      `data: ${JSON.stringify({ id: 'c1', model: body.model, choices: [{ index: 0, delta, finish_reason }] })}\n\n`,
    )
  chunk({ role: 'assistant', content: `Hello with ${context} tokens.` })
  chunk({}, 'stop')
  response.end('data: [DONE]\n\n')
}

// Only this branch keeps running; the others are commands that end.
if (what === 'serve') http.createServer(answer).listen(port, '127.0.0.1')
else if (order === 'stop') await fetch(`${address}/stop`)
else if (order === 'start') {
  // Detached, without shared streams and unreferenced, the server outlives the command that starts
  // it.
  spawn(process.execPath, [process.argv[1], 'serve'], { detached: true, stdio: 'ignore' }).unref()
  // The command returns only when the server answers; a refused connection just means another try.
  // If a server already holds the port, the new one can't listen, and the old one answers here.
  while (!(await fetch(`${address}/api/v1/models`).catch(() => undefined))) {
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
} else process.exit(1)
