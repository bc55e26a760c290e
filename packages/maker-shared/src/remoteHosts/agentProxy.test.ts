import { expect, it } from 'vitest'
import { type AgentProxyForm, normalizeAgentProxy, parseProxyAddress, validateAgentProxyForm } from './agentProxy'

it.each([
  ['[::1]:8080', '::1', 8080],
  ['::1:8080', '::1', 8080],
  [' proxy.local :3128 ', 'proxy.local', 3128],
])('reads the address %s', (text, localHost, localPort) =>
  expect(parseProxyAddress(text)).toEqual({ localHost, localPort }),
)

it.each(['', ':80', 'a', 'a:', 'a:0', 'a:65536', 'a:8x', 'a b:80', `a'b:80`, '[]:80'])('%o is no address', (text) =>
  expect(parseProxyAddress(text)).toBeUndefined(),
)

const form: AgentProxyForm = {
  ...{ agentProxyEnabled: true, agentProxyAddr: '127.0.0.1:80', agentProxyRemotePort: '9000' },
  ...{ agentProxyMode: 'tunnel', agentProxyUrl: 'http://proxy:3128/' },
}

it.each([
  [
    { agentProxyEnabled: false, agentProxyAddr: '' },
    { ok: true, agentProxy: null },
  ],
  [{ agentProxyRemotePort: '0' }, { ok: false, problem: 'agentProxyRemotePortInvalid' }],
  [{ agentProxyAddr: '80' }, { ok: false, problem: 'agentProxyAddrInvalid' }],
  [
    { agentProxyMode: 'env', agentProxyUrl: 'file:///etc' },
    { ok: false, problem: 'agentProxyUrlInvalid' },
  ],
  [
    { agentProxyMode: 'env', agentProxyUrl: 'http://me:secret@proxy' },
    { ok: false, problem: 'agentProxyUrlInvalid' },
  ],
] as const)('looks at the form: %o', (change, answer) =>
  expect(validateAgentProxyForm({ ...form, ...change })).toEqual(answer),
)

it.each([form, { ...form, agentProxyMode: 'env' } as const])('what the form gives is known again', (filled) => {
  const checked = validateAgentProxyForm(filled)
  if (!checked.ok) throw new Error(checked.problem)
  expect(normalizeAgentProxy(JSON.parse(JSON.stringify(checked.agentProxy)))).toEqual(checked.agentProxy)
})
