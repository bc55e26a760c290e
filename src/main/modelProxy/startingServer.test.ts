/*
 * Checks that a request to a local server that isn't running has it started and is then sent
 * again. The fake `startServer` either reports an outage or makes a real HTTP server listen on the
 * port the provider points to. Three requests follow one another: one that can't be helped, one
 * that starts the server, and one that finds it running.
 */
import http from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../e2e/support/host'
import { createRunningAnswers } from '../providers/runningAnswers'
import { workingProviders } from './testOptions'
import { provider, startProxy } from './testProxy'

const ANSWERS = {
  'anthropic-messages': { type: 'message', role: 'assistant', content: [{ type: 'text', text: 'hi' }], usage: {} },
  'openai-chat': { choices: [{ index: 0, message: { role: 'assistant', content: 'hi' }, finish_reason: 'stop' }] },
}

test.each(['anthropic-messages', 'openai-chat'] as const)(
  'a request starts the server of the app that nobody has started, and the next ones go straight there: %s',
  async (wireProtocol) => {
    const port = await freePort()
    const server = http.createServer((_, res) => {
      // `running` and `whileAnswering` are declared further down. That works because this runs
      // only on a request, long after both are set.
      whileAnswering.push(running.isAnswering('marnu-ollama'))
      res.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(ANSWERS[wireProtocol]))
    })
    onTestFinished(() => {
      server.close()
      server.closeAllConnections()
    })
    let outage: string | undefined = 'Ollama is not installed.'
    const refused: string[] = []
    const running = createRunningAnswers()
    const whileAnswering: boolean[] = []
    const upstream = `http://127.0.0.1:${port}`
    // The id has to be one that `runtimeOfProvider` knows; for others `startingServer` does
    // nothing.
    const { proxy } = startProxy([provider('marnu-ollama', 'claude-code', { upstream, wireProtocol })], {
      providers: {
        ...workingProviders,
        async startServer({ modelId, hasRefused }) {
          if (!hasRefused) return undefined
          refused.push(modelId)
          // Has to wait until the server listens, because the request is sent again as soon as
          // this returns.
          if (!outage) await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
          return outage
        },
        beginAnswer: running.begin,
      },
    })
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'marnu-ollama', model: 'm1' })
    const ask = async () => {
      const body = JSON.stringify({ model: 'm1', max_tokens: 9, messages: [{ role: 'user', content: 'x' }] })
      const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body }
      const answer = await fetch(`${env.ANTHROPIC_BASE_URL}/v1/messages`, init)
      return [answer.status, await answer.text()] as const
    }
    expect(await ask()).toEqual([400, expect.stringContaining('Ollama is not installed.')])
    outage = undefined
    expect(await ask()).toEqual([200, expect.stringContaining('"hi"')])
    expect((await ask())[0]).toBe(200)
    // Two entries for three requests: the third never had to ask for a start.
    expect(refused).toEqual(['m1', 'm1'])
    expect([...whileAnswering, running.isAnswering('marnu-ollama')]).toEqual([true, true, false])
  },
)
