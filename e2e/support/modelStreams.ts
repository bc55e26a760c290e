/*
 * Builds a scripted answer in the form of its protocol and writes it to the response. Each form
 * returns both the full list of stream frames and the same answer as one body, and `writeAnswer`
 * sends whichever the request asked for. As all frames exist before the first is written, one loop
 * can place delays, breaks and errors by frame number for every protocol. The only state kept
 * between answers is the counter behind their ids.
 */
import type { ServerResponse } from 'node:http'
import type { Json, ScriptedRequest } from './modelRequests'
import type { Answer } from './modelServer'

/**
 * Without `event` the frame has only a data line, as in Chat Completions and Gemini. A string as
 * `data` is written as it is, not as JSON.
 */
interface Frame {
  readonly event?: string
  readonly data: Json
}

/**
 * Shared by all model servers in the process, so the ids of tool calls built from it do not repeat
 * from one answer to the next.
 */
let nextId = 0

/** Writes an answer in the protocol of its request, as a stream or in one piece. */
export async function writeAnswer(
  request: ScriptedRequest,
  answer: Answer,
  res: ServerResponse,
  wait: (ms: number) => Promise<unknown>,
): Promise<void> {
  // A status below 400 is not sent: such an answer goes out normally with 200.
  if (answer.status && answer.status >= 400) {
    // `errorAbout` comes last, so it can replace the type and even the message.
    const error = { type: 'api_error', message: answer.error ?? `refused with ${answer.status}`, ...answer.errorAbout }
    res.writeHead(answer.status, { 'content-type': 'application/json', ...answer.headers })
    res.end(JSON.stringify(request.protocol === 'anthropic-messages' ? { type: 'error', error } : { error }))
    return
  }
  nextId += 1
  const frames = FORMS[request.protocol](request, answer, `scripted_${nextId}`)
  if (!request.stream) {
    res.writeHead(200, { 'content-type': 'application/json', ...answer.headers })
    res.end(JSON.stringify(frames.whole))
    return
  }
  res.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache', ...answer.headers })
  for (const [index, frame] of frames.stream.entries()) {
    const isLast = index === frames.stream.length - 1
    // Holds back only the last frame, so the client has the whole content but no end yet. It also
    // stops when the client hangs up, or a condition that never comes true would keep it polling.
    while (isLast && answer.until?.() === false && !res.destroyed) await wait(50)
    if (res.destroyed) return
    // The count is of frames, not of text pieces: with 2, frames 0 and 1 are sent and the
    // connection breaks before frame 2. A number beyond the last frame has no effect.
    if (index === answer.breakAfter) {
      await wait(20) // what was written has to leave first
      return void res.destroy()
    }
    // Counted like `breakAfter`, which wins if both name the same frame. The stream then ends
    // properly, but without its closing frames.
    if (index === answer.errorAfter) {
      const message = answer.error ?? 'the scripted model failed in mid-answer'
      // The Responses API has the fields of a stream error at the top level; the other protocols
      // get them nested under `error`.
      const flat = { type: 'error', code: 'server_error', message, param: null }
      const nested = { type: 'error', error: { type: 'overloaded_error', message } }
      res.write(frameText({ event: 'error', data: request.protocol === 'openai-responses' ? flat : nested }))
      return void res.end()
    }
    res.write(frameText(frame))
    if (answer.delayMs) await wait(answer.delayMs)
  }
  res.end()
}

/**
 * The empty line at the end is what closes an event in server-sent events; without it a client
 * would keep waiting for more of the same one.
 */
const frameText = ({ event, data }: Frame) =>
  `${event ? `event: ${event}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`

/**
 * An empty string still counts as one piece and yields an empty text block, while an undefined
 * text or an empty list yields none.
 */
const pieces = (text: Answer['text']): readonly string[] =>
  text === undefined ? [] : typeof text === 'string' ? [text] : text

type Form = (request: ScriptedRequest, answer: Answer, id: string) => { stream: Frame[]; whole: Json }

const messages: Form = ({ model }, answer, id) => {
  const usage = {
    input_tokens: answer.inputTokens ?? 12,
    output_tokens: 7,
    cache_read_input_tokens: 0,
    cache_creation_input_tokens: 0,
  }
  const head = { id: `msg_${id}`, type: 'message', role: 'assistant', model, stop_sequence: null }
  const stream: Json[] = [{ type: 'message_start', message: { ...head, content: [], stop_reason: null, usage } }]
  const content: Json[] = []
  // Adds a block to the body and to the stream together, which keeps the two alike. `push` returns
  // the new length, so the first block gets index 0, and the order of the calls below is the order
  // of the blocks.
  const block = (start: Json, deltas: readonly Json[], whole: Json) => {
    const index = content.push(whole) - 1
    stream.push({ type: 'content_block_start', index, content_block: start })
    for (const delta of deltas) stream.push({ type: 'content_block_delta', index, delta })
    stream.push({ type: 'content_block_stop', index })
  }
  if (answer.thinking) {
    const signature = 'c2NyaXB0ZWQ='
    const deltas = [
      { type: 'thinking_delta', thinking: answer.thinking },
      { type: 'signature_delta', signature },
    ]
    block({ type: 'thinking', thinking: '', signature: '' }, deltas, {
      type: 'thinking',
      thinking: answer.thinking,
      signature,
    })
  }
  const text = pieces(answer.text)
  if (text.length) {
    const deltas = text.map((piece) => ({ type: 'text_delta', text: piece }))
    block({ type: 'text', text: '' }, deltas, { type: 'text', text: text.join('') })
  }
  for (const [index, call] of (answer.toolCalls ?? []).entries()) {
    const start = { type: 'tool_use', id: `toolu_${id}_${index}`, name: call.name, input: {} }
    // A streamed tool call opens with empty input and then brings its arguments as JSON text,
    // whereas the body holds them as an object.
    block(start, [{ type: 'input_json_delta', partial_json: JSON.stringify(call.input) }], {
      ...start,
      input: call.input,
    })
  }
  // "tool_use" tells the client to run the tools and ask again; "end_turn" ends the turn.
  const stop_reason = answer.toolCalls?.length ? 'tool_use' : 'end_turn'
  stream.push({ type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage }, { type: 'message_stop' })
  return { stream: stream.map((data) => ({ event: data.type, data })), whole: { ...head, content, stop_reason, usage } }
}

const responses: Form = ({ model }, answer, id) => {
  const { inputTokens = 12 } = answer
  const usage = {
    input_tokens: inputTokens,
    output_tokens: 7,
    total_tokens: inputTokens + 7,
    input_tokens_details: { cached_tokens: 0 },
    output_tokens_details: { reasoning_tokens: 0 },
  }
  const head = { id: `resp_${id}`, object: 'response', model, created_at: 1 }
  const stream: Json[] = [{ type: 'response.created', response: { ...head, status: 'in_progress', output: [] } }]
  const output: Json[] = []
  if (answer.thinking) {
    const item = { id: `rs_${id}`, type: 'reasoning', summary: [{ type: 'summary_text', text: answer.thinking }] }
    // `output.length` is the index of this item only as long as the item has not been added, so
    // each `output.push` has to follow the frames that use the index.
    const at = { item_id: item.id, output_index: output.length, summary_index: 0 }
    stream.push(
      { type: 'response.output_item.added', output_index: output.length, item: { ...item, summary: [] } },
      { type: 'response.reasoning_summary_part.added', ...at, part: { type: 'summary_text', text: '' } },
      { type: 'response.reasoning_summary_text.delta', ...at, delta: answer.thinking },
      { type: 'response.reasoning_summary_text.done', ...at, text: answer.thinking },
      { type: 'response.output_item.done', output_index: output.length, item },
    )
    output.push(item)
  }
  const text = pieces(answer.text)
  if (text.length) {
    const part = { type: 'output_text', text: text.join(''), annotations: [] }
    const item = { id: `msg_${id}`, type: 'message', role: 'assistant', status: 'completed', content: [part] }
    const at = { item_id: item.id, output_index: output.length, content_index: 0 }
    // The item is announced empty and in progress, filled by one delta for each piece, and then
    // repeated complete, so clients that read only the "done" events get the full text too.
    stream.push(
      {
        type: 'response.output_item.added',
        output_index: output.length,
        item: { ...item, status: 'in_progress', content: [] },
      },
      { type: 'response.content_part.added', ...at, part: { ...part, text: '' } },
      ...text.map((delta) => ({ type: 'response.output_text.delta', ...at, delta })),
      { type: 'response.output_text.done', ...at, text: part.text },
      { type: 'response.content_part.done', ...at, part },
      { type: 'response.output_item.done', output_index: output.length, item },
    )
    output.push(item)
  }
  for (const [index, call] of (answer.toolCalls ?? []).entries()) {
    const args = JSON.stringify(call.input)
    // `id` names the item within the stream, and the deltas refer to it. `call_id` is what the
    // client sends back with the result of the tool.
    const item = {
      id: `fc_${id}_${index}`,
      type: 'function_call',
      call_id: `call_${id}_${index}`,
      name: call.name,
      arguments: args,
      status: 'completed',
    }
    const at = { item_id: item.id, output_index: output.length }
    stream.push(
      {
        type: 'response.output_item.added',
        output_index: output.length,
        item: { ...item, arguments: '', status: 'in_progress' },
      },
      { type: 'response.function_call_arguments.delta', ...at, delta: args },
      { type: 'response.function_call_arguments.done', ...at, arguments: args },
      { type: 'response.output_item.done', output_index: output.length, item },
    )
    output.push(item)
  }
  const whole = { ...head, status: 'completed', output, usage }
  // The last event carries the same object that a request without streaming gets, and is the only
  // one in the stream with the usage.
  stream.push({ type: 'response.completed', response: whole })
  return {
    stream: stream.map((data, sequence_number) => ({ event: data.type, data: { ...data, sequence_number } })),
    whole,
  }
}

const chat: Form = ({ model }, answer, id) => {
  const usage = { prompt_tokens: 12, completion_tokens: 7, total_tokens: 19 }
  const head = { id: `chatcmpl_${id}`, created: 1, model }
  const finish_reason = answer.toolCalls?.length ? 'tool_calls' : 'stop'
  const text = pieces(answer.text)
  const tool_calls = (answer.toolCalls ?? []).map((call, index) => ({
    index,
    id: `call_${id}_${index}`,
    type: 'function',
    function: { name: call.name, arguments: JSON.stringify(call.input) },
  }))
  const deltas: Json[] = [{ role: 'assistant', content: '' }]
  if (answer.thinking) deltas.push({ reasoning_content: answer.thinking })
  for (const content of text) deltas.push({ content })
  for (const call of tool_calls) {
    // Splits the arguments so that a client has to join them before parsing: `{"a":1}` has 7
    // characters and is cut after 4, into `{"a"` and `:1}`. The second half has no id or name and
    // belongs to its call by `index` alone.
    const half = Math.ceil(call.function.arguments.length / 2)
    deltas.push({
      tool_calls: [
        { ...call, function: { name: call.function.name, arguments: call.function.arguments.slice(0, half) } },
      ],
    })
    deltas.push({ tool_calls: [{ index: call.index, function: { arguments: call.function.arguments.slice(half) } }] })
  }
  const chunk = (choices: Json[], extra = {}) => ({
    data: { ...head, object: 'chat.completion.chunk', choices, ...extra },
  })
  // `content` is null when there is no text, as in an answer of tool calls only, and `tool_calls`
  // is left out when there are none.
  const message = { role: 'assistant', content: text.join('') || null, ...(tool_calls.length ? { tool_calls } : {}) }
  // The order of the end matters: the finish reason comes with an empty delta, then the usage with
  // no choices at all, and "[DONE]" closes the stream.
  return {
    stream: [
      ...deltas.map((delta) => chunk([{ index: 0, delta, finish_reason: null }])),
      chunk([{ index: 0, delta: {}, finish_reason }]),
      chunk([], { usage }),
      { data: '[DONE]' },
    ],
    whole: { ...head, object: 'chat.completion', choices: [{ index: 0, message, finish_reason }], usage },
  }
}

/**
 * Takes no id, since function calls are told apart here by name and place only. Thoughts are
 * ordinary text parts marked with `thought`.
 */
const google: Form = ({ model }, answer) => {
  const parts: Json[] = []
  if (answer.thinking) parts.push({ text: answer.thinking, thought: true })
  for (const text of pieces(answer.text)) parts.push({ text })
  for (const call of answer.toolCalls ?? []) parts.push({ functionCall: { name: call.name, args: call.input } })
  const usageMetadata = { promptTokenCount: 12, candidatesTokenCount: 7, totalTokenCount: 19 }
  const piece = (some: Json[], extra = {}) => ({
    candidates: [{ content: { role: 'model', parts: some }, index: 0, ...extra }],
    modelVersion: model,
    usageMetadata,
  })
  // The finish reason has a frame of its own with empty text, so even an answer without any parts
  // streams one frame. It is "STOP" after function calls as well.
  return {
    stream: [
      ...parts.map((part) => ({ data: piece([part]) })),
      { data: piece([{ text: '' }], { finishReason: 'STOP' }) },
    ],
    whole: piece(parts, { finishReason: 'STOP' }),
  }
}

/**
 * The type asks for a form for every protocol, so a new one in `Protocol` does not compile until
 * it has an entry here. `writeAnswer` can stand above this constant because it reads it only when
 * called.
 */
const FORMS: Readonly<Record<ScriptedRequest['protocol'], Form>> = {
  'anthropic-messages': messages,
  'openai-responses': responses,
  'openai-chat': chat,
  'google-generative-ai': google,
}
