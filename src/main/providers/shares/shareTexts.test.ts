/*
 * Checks how links to a share are read, and how names, account ids and addresses are taken out of
 * texts that strangers see. The functions depend on nothing but their arguments, so tables of
 * cases are enough.
 */
import { expect, test } from 'vitest'
import { scrubProviderShareLabel, withoutAddresses, withoutIdentities } from './shareLabels'
import { readShareLink, shareLinkOf } from './shareLinks'

const invitation = 'a-token-of-some-length'
const server = 'https://link.example.com/v2'
const known = { invitation, server }
const web = shareLinkOf(known)
/**
 * The app's own form carries the server as a query value, so its colon and slashes must be
 * encoded.
 */
const own = `marnu://provider-share/join?invitation=${invitation}&server=${encodeURIComponent(server)}`

// The "." or "。" after a link must not become part of it. Null stands for a text with no usable
// link, and also for one with two, since nothing says which is meant.
test.each([
  ['a link among words', `Look: ${web}. It is for you`, known],
  ['a link in Chinese', `请打开${web}。谢谢`, known],
  ['a link that opens the app', ` ${own}\n`, known],
  ['one for another app', web.replace('=marnu', '=marnucn'), known],
  ['two links', `${web} ${web}`, null],
  ['an unknown app', web.replace('=marnu', '=other'), null],
  ['more in the fragment', `${web}?x`, null],
  ['a query', web.replace('#', '?a=b#'), null],
  ['a server where others read along', web.replace('https', 'http'), null],
  ['a second invitation', `${own}&invitation=${invitation}`, null],
  ['a port', own.replace('share/', 'share:80/'), null],
  ['a fragment', `${own}#a`, null],
  ['a short token', web.replace(invitation, 'short'), null],
])('%s leads to a share or nowhere', (_, text, found) => {
  expect(readShareLink(text)).toEqual(found)
})

test.each([
  ['OpenAI (ada@example.com) (2)', [], 'OpenAI (2)'],
  ['ChatGPT · ada@example.com · Plus', [], 'ChatGPT'],
  ['Ada’s Claude', ['Ada’s '], 'Claude'],
  ['Work · fast', [], 'Work · fast'],
  ['ada@example.com', [], 'Provider'],
])('strangers read "%s" without whose account it is', (label, identities, shown) => {
  expect(scrubProviderShareLabel(label, identities)).toBe(shown)
})

test('a refusal names neither organisation nor address', () => {
  expect(withoutIdentities('Limit of org-AbCdEf123 (ada@example.com) reached')).toBe('Limit of … (…) reached')
})

// The routes give "gw.ada.example:8443" and "gw.ada.example". The longer one is replaced first, or
// ":8443" would be left over. An address with neither name stays, and so does "5.1", which is not
// four numbers.
test.each([
  ['gw.ada.example:8443 refused the key', '… refused the key'],
  ['no model API at https://gw.ada.example:8443/ours/v1/messages (HTTP 404)', 'no model API at … (HTTP 404)'],
  ['getaddrinfo ENOTFOUND gw.ada.example', 'getaddrinfo ENOTFOUND …'],
  ['connect ECONNREFUSED 10.0.0.7:11434', 'connect ECONNREFUSED …'],
  ['gpt-5.1 takes 1.5 s; see https://docs.example.com/a', 'gpt-5.1 takes 1.5 s; see https://docs.example.com/a'],
])('a guest reads "%s" without where the provider is', (text, shown) => {
  expect(withoutAddresses(text, '{"upstream":"https://gw.ada.example:8443/ours"}')).toBe(shown)
})
