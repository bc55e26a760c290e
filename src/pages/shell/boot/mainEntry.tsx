/*
 * Starts the page: it finds the root element, sets up the texts and then renders the app. The
 * hosts for confirmations and notices stand beside the auth gate, so they are mounted whatever the
 * gate shows.
 */
import { Tooltip } from 'radix-ui'
import { createRoot } from 'react-dom/client'
import { initTexts } from '../../texts'
import { ConfirmationHost } from '../../ui/confirm'
import { NoticeHost } from '../../ui/NoticeHost'
import { AuthGate } from './AuthGate'
import { OwnerScopedRouter } from './OwnerScopedRouter'
import { TopLevelErrorBoundary } from './TopLevelErrorBoundary'

const root = document.getElementById('root')
if (!root) throw new Error('Missing #root element')

initTexts()
createRoot(root).render(
  <TopLevelErrorBoundary>
    <Tooltip.Provider delayDuration={500} skipDelayDuration={200}>
      <AuthGate>
        <OwnerScopedRouter />
      </AuthGate>
      <ConfirmationHost />
      <NoticeHost />
    </Tooltip.Provider>
  </TopLevelErrorBoundary>,
)
