/*
 * Pins down which query parameter names the window when several are present, and what counts as
 * none.
 */
import { expect, test } from 'vitest'
import { resolveWindowEntry } from './windowEntry'

// "sidebarWindow" counts only as 1, so "true" leaves the choice to the next parameter; empty
// values count as missing.
test.each([
  ['?sidebarWindow=1&ghostPanelWindow=g', 'sidebar-window', 'sidebar'],
  ['?sidebarWindow=true&ghostPanelWindow=g', 'ghost-panel', 'ghost-panel'],
  ['?secondaryWindow=1&view=x', 'secondary-window', 'secondary'],
  ['?view=resource-usage', 'view:resource-usage', 'utility'],
  ['?view=&ghostPanelWindow=', 'main', 'main'],
])('the query "%s" names the window', (query, entry, windowKind) => {
  expect(resolveWindowEntry(`http://app.marnu.localhost/${query}#/cc-agent`)).toMatchObject({ entry, windowKind })
})

test('an address that cannot be read is the main window', () => {
  expect(resolveWindowEntry('?sidebarWindow=1', '1.0').windowKind).toBe('main')
})
