/*
 * Reads the request bodies of four model APIs into one shape, so that the rules of the model
 * server can look at text, tool results and tool names without knowing the protocol. `readRequest`
 * finds the model, the stream flag and the number of images itself, and leaves the rest to one
 * reader for each protocol. The readers keep no state: each request is judged by the history it
 * carries.
 */
import type { IncomingHttpHeaders } from 'node:http'

export type Protocol = 'anthropic-messages' | 'openai-responses' | 'openai-chat' | 'google-generative-ai'

/** A model request, whatever protocol it came in. */
export interface ScriptedRequest {
  readonly protocol: Protocol
  readonly model: string
  readonly stream: boolean
  /** The text of the last message of the user. */
  readonly userText: string
  /** The tool results after the last answer of the model. */
  readonly toolResults: readonly string[]
  readonly toolNames: readonly string[]
  readonly imageCount: number
  readonly headers: IncomingHttpHeaders
  readonly body: Json
}

// biome-ignore lint/suspicious/noExplicitAny: a test reads the published request forms field by field
export type Json = any

export function readRequest(protocol: Protocol, body: Json, headers: IncomingHttpHeaders, url: URL): ScriptedRequest {
  const readers = {
    'anthropic-messages': messages,
    'openai-responses': responses,
    'openai-chat': chat,
    'google-generative-ai': google,
  }
  // Gemini names the model and the streaming in the path:
  // "/models/scripted-model:streamGenerateContent" gives "scripted-model" and a stream.
  const model = body.model ?? decodeURIComponent(/models\/([^:]+):/.exec(url.pathname)?.[1] ?? '')
  const stream = protocol === 'google-generative-ai' ? /:stream/i.test(url.pathname) : body.stream === true
  // Searching the serialized body finds images at any depth, also inside tool results. Quotes
  // within a message are escaped there, so text that merely mentions "type":"image" is not
  // counted.
  const imageCount = (JSON.stringify(body).match(/"type":"(image|image_url|input_image)"|"inlineData"/g) ?? []).length
  return { protocol, model, stream, headers, body, imageCount, ...readers[protocol](body) }
}

type Turn = Pick<ScriptedRequest, 'userText' | 'toolResults' | 'toolNames'>

/**
 * Parts without text, such as images, become empty lines in the joined text.
 */
const textOf = (content: Json): string =>
  typeof content === 'string'
    ? content
    : Array.isArray(content)
      ? content.map((part) => (typeof part === 'string' ? part : (part.text ?? ''))).join('\n')
      : ''

/**
 * Here tool results are blocks of a user message, so the last one holds both. After a mere tool
 * step `userText` is therefore empty.
 */
function messages(body: Json): Turn {
  const last = body.messages.findLast((message: Json) => message.role === 'user')
  const blocks = Array.isArray(last?.content) ? last.content : [{ type: 'text', text: last?.content ?? '' }]
  return {
    userText: textOf(blocks.filter((block: Json) => block.type === 'text')),
    toolResults: blocks
      .filter((block: Json) => block.type === 'tool_result')
      .map((block: Json) => textOf(block.content)),
    toolNames: (body.tools ?? []).map((tool: Json) => tool.name),
  }
}

function responses(body: Json): Turn {
  const input: Json[] = typeof body.input === 'string' ? [{ role: 'user', content: body.input }] : body.input
  // For a user item, a `function_call` and its `function_call_output`, this is 1 and the results
  // start at 2. With no answer yet it is -1, and the slice covers the whole input.
  const lastAnswer = input.findLastIndex((item) => item.role === 'assistant' || /_call$/.test(item.type ?? ''))
  const results = input.slice(lastAnswer + 1).filter((item) => /_call_output$/.test(item.type ?? ''))
  return {
    userText: textOf(input.findLast((item) => item.role === 'user')?.content),
    toolResults: results.map((item) => (typeof item.output === 'string' ? item.output : textOf(item.output))),
    toolNames: (body.tools ?? []).map((tool: Json) => tool.name ?? tool.type),
  }
}

/**
 * Tool results are messages of their own here, so `userText` stays that of the earlier question
 * while they arrive.
 */
function chat(body: Json): Turn {
  const lastAnswer = body.messages.findLastIndex((message: Json) => message.role === 'assistant')
  const results = body.messages.slice(lastAnswer + 1).filter((message: Json) => message.role === 'tool')
  return {
    userText: textOf(body.messages.findLast((message: Json) => message.role === 'user')?.content),
    toolResults: results.map((message: Json) => textOf(message.content)),
    toolNames: (body.tools ?? []).map((tool: Json) => tool.function?.name),
  }
}

function google(body: Json): Turn {
  const last = body.contents.at(-1)
  const results = last.parts.filter((part: Json) => part.functionResponse)
  // Function responses can come under the role "user" as well, so only an entry with text counts
  // as what the user said.
  const user = body.contents.findLast(
    (entry: Json) => entry.role === 'user' && entry.parts.some((part: Json) => part.text),
  )
  return {
    userText: textOf(user?.parts ?? []),
    toolResults: results.map((part: Json) => JSON.stringify(part.functionResponse.response)),
    toolNames: (body.tools ?? []).flatMap((tool: Json) => (tool.functionDeclarations ?? []).map((f: Json) => f.name)),
  }
}
