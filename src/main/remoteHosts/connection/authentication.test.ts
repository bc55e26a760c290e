/*
 * Checks how the agent endpoint is found, how agent keys are filtered and how key places are
 * hidden in text. The first two cases bring their own environment, key pairs and agent, so neither
 * needs a running SSH agent.
 */
import ssh2, { type ParsedKey } from 'ssh2'
import { expect, it } from 'vitest'
import type { SshHostConfig } from '../types'
import { previewAgentEndpoint } from './agentEndpoint'
import { credentialReplacements, redactCredentials } from './authentication'
import { FilteredAgent } from './filteredAgent'
import { fingerprintOf, parseKey } from './identities'

it('finds the SSH agent as the configuration names it', () => {
  const linux = { platform: 'linux', env: { SSH_AUTH_SOCK: '/run/agent', RUN: '/run' }, home: '/home/ada' } as const
  // The first two rows reach the same socket and differ only in `explicit`, which tells whether
  // the configuration named one. `none` counts as unsupported, an unset variable or a blank value
  // as unavailable.
  const cases = [
    [undefined, { endpoint: '/run/agent', explicit: false }],
    ['SSH_AUTH_SOCK', { endpoint: '/run/agent', explicit: true }],
    ['none', { unsupportedReason: 'IdentityAgent none disables SSH Agent authentication', explicit: true }],
    ['~/my agent.sock', { endpoint: '/home/ada/my agent.sock', explicit: true }],
    [`\${RUN}/other`, { endpoint: '/run/other', explicit: true }],
    ['$NOWHERE/x', { unavailableReason: 'the environment has no NOWHERE', explicit: true }],
    [' ', { unavailableReason: 'the configured IdentityAgent endpoint is empty', explicit: true }],
  ] as const
  expect(cases.map(([given]) => previewAgentEndpoint(given, linux))).toEqual(cases.map(([, found]) => found))
  expect(previewAgentEndpoint('%d/agent', linux).unsupportedReason).toMatch(/percent-token/)
})

it('offers a host no key but those that are meant for it, in their order', async () => {
  // The pairs are new in each run, so the expectations compare fingerprints and no fixed text.
  const keys = Array.from({ length: 3 }, () => parseKey(ssh2.utils.generateKeyPairSync('ed25519').public) as ParsedKey)
  const [a = '', b = '', c = ''] = keys.map((key) => fingerprintOf(key.getPublicSSH()))
  class Agent extends ssh2.BaseAgent {
    override getIdentities(answer: ssh2.IdentityCallback) {
      answer(null, keys)
    }
    /**
     * The base class demands a `sign`, but listing identities doesn't call it.
     */
    override sign() {}
  }
  const offered = (allowed: string[]) =>
    new Promise((resolve) => {
      new FilteredAgent(new Agent(), allowed).getIdentities((_, found = []) => {
        resolve(found.map((key) => fingerprintOf((key as ParsedKey).getPublicSSH())))
      })
    })
  // The agent holds a, b and c. The order is that of the allowed list, the second c is dropped,
  // and b is held back.
  expect(await offered([c, a, c])).toEqual([c, a])
  expect(await offered(['SHA256:another'])).toEqual([])
  expect(await offered([b])).toEqual([b])
  // An empty list must not pass for "no restriction".
  expect(() => new FilteredAgent(new Agent(), [])).toThrow('at least one')
})

it('tells pages no place of a key, also where one is a part of another', () => {
  const config: SshHostConfig = {
    ...{
      id: 'a',
      alias: 'a',
      hostname: 'h',
      port: 22,
      user: 'u',
      authMethod: 'agent',
      source: '',
      managedByMarnu: false,
    },
    identityFile: '/home/ada/.ssh/id',
    sshAuthentication: {
      identitiesOnly: true,
      configuredIdentityFiles: ['/home/ada/.ssh/id_work'],
      identityAgent: '/run/a',
    },
  }
  // `id` is the beginning of `id_work`. Were the shorter one replaced first,
  // `<identity-file>_work` would be left over.
  expect(redactCredentials(config, 'no /home/ada/.ssh/id_work, no /home/ada/.ssh/id, no /run/a')).toBe(
    'no <identity-file>, no <identity-file>, no <identity-agent>',
  )
  // `none` is a keyword and no place; replacing it would garble ordinary sentences.
  const sshAuthentication = { identitiesOnly: true, configuredIdentityFiles: [], identityAgent: 'none' }
  const replaced = credentialReplacements({ ...config, sshAuthentication }).map(({ value }) => value)
  expect(replaced).not.toContain('none')
})
