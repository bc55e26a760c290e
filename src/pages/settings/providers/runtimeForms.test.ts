/*
 * Checks that stored provider settings survive the trip through the editable forms. One fixture is
 * turned into forms, a field or two is changed, and the result is either applied back to the same
 * fixture or searched for the first fault. The fixture is shared by the tests, so they spread
 * copies of it and leave it as it is.
 */
import type { CustomProviderConfig } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { applyRuntimeForms, buildRuntimeForms, copyToAllAgents, findRuntimeFault } from './runtimeForms'

/**
 * Only codex has a runtime, so the other agents start as not offered. The model list and the
 * model's route lie on the old server but not below the base URL.
 */
const config: CustomProviderConfig = {
  id: 'p',
  name: 'P',
  auth: { method: 'apiKey' },
  runtimes: {
    codex: {
      baseUrl: 'https://old.test/v1',
      wireProtocol: 'openai-responses',
      modelsUrl: 'https://old.test/list',
      headers: { 'X-Team': 'a' },
      supportsImageGeneration: true,
      catalogPresetId: 'preset',
      piCatalogProviderId: 'known',
      models: [
        {
          id: 'm',
          name: 'M',
          route: { baseUrl: 'https://old.test/beta', wireProtocol: 'openai-chat' },
          contextWindow: 9,
        },
      ],
    },
  },
}

test('what the forms do not show survives a save, and what belongs to the old address moves along', () => {
  const forms = buildRuntimeForms(config)
  expect(applyRuntimeForms(config, forms)).toEqual(config)
  // Only the base URL is edited. The list address still equals the stored one, which is why it
  // gets rebased; a newly typed one would be kept as typed.
  const moved = applyRuntimeForms(config, { ...forms, codex: { ...forms.codex, baseUrl: 'https://new.test/v1' } })
  expect(moved.runtimes.codex).toMatchObject({
    catalogPresetId: 'preset',
    modelsUrl: 'https://new.test/list',
    models: [{ contextWindow: 9, route: { baseUrl: 'https://new.test/beta' } }],
  })
})

test('an agent that joins gets the models, and the endpoint that was copied to it', () => {
  const copied = copyToAllAgents(buildRuntimeForms(config), 'codex')
  // Copying leaves isOffered alone, so pi has to be switched on here or it would be left out of
  // the result.
  const { runtimes } = applyRuntimeForms(config, { ...copied, pi: { ...copied.pi, isOffered: true } })
  expect(Object.keys(runtimes)).toEqual(['codex', 'pi'])
  expect(runtimes.pi).toMatchObject({
    baseUrl: 'https://old.test/v1',
    headers: { 'X-Team': 'a' },
    models: [{ id: 'm' }],
  })
})

test.each([
  [{ baseUrl: 'api.test' }, 'baseUrl'],
  [{ requestPath: 'chat' }, 'requestPath'],
  [{ headers: [{ name: 'X Team', value: '1' }] }, 'headers'],
  [{ headers: [{ name: '', value: 'lost' }] }, 'headers'],
  [{ isOffered: false, baseUrl: '' }, undefined],
])('%j is a fault of %s', (part, field) => {
  // The other agents are not offered and get skipped, so a fault can come from codex alone. With
  // codex switched off too, even an empty base URL passes.
  const forms = buildRuntimeForms(config)
  expect(findRuntimeFault({ ...forms, codex: { ...forms.codex, ...part } })?.field).toBe(field)
})
