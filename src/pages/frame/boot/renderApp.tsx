import { Tooltip } from 'radix-ui'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { initTexts } from '../../texts'
import { ConfirmationHost } from '../../ui/confirm'
import { NoticeHost } from '../../ui/NoticeHost'
import { AuthGate } from './AuthGate'
import { OwnerScopedRouter } from './OwnerScopedRouter'
import { TopLevelErrorBoundary } from './TopLevelErrorBoundary'

/** Draws at once, so that the first thing that the browser paints is the app, not an empty page. */
export function renderApp(): void {
  const element = document.getElementById('root')
  if (!element) throw new Error('Missing #root element')
  initTexts()
  const root = createRoot(element)
  flushSync(() =>
    root.render(
      <TopLevelErrorBoundary>
        <Tooltip.Provider delayDuration={500} skipDelayDuration={200}>
          <AuthGate>
            <OwnerScopedRouter />
          </AuthGate>
          <ConfirmationHost />
          <NoticeHost />
        </Tooltip.Provider>
      </TopLevelErrorBoundary>,
    ),
  )
}
