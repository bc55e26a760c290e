import { Tooltip } from 'radix-ui'
import { flushSync } from 'react-dom'
import { createRoot, type RootOptions } from 'react-dom/client'
import { createPageLogger } from '../../log'
import { ConfirmationHost } from '../../ui/confirm'
import { NoticeHost } from '../../ui/NoticeHost'
import { AuthGate } from './AuthGate'
import { OwnerScopedRouter } from './OwnerScopedRouter'
import { TopLevelErrorBoundary } from './TopLevelErrorBoundary'

/** Draws at once, so that the first thing that the browser paints is the app, not an empty page. */
export function renderApp(): void {
  const element = document.getElementById('root')
  if (!element) throw new Error('Missing #root element')
  const root = createRoot(element, { onCaughtError: logCrash })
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

/** Every crash of a view passes here, whichever boundary catches it. */
const logCrash: RootOptions['onCaughtError'] = (failure, { componentStack, errorBoundary }) => {
  if (errorBoundary instanceof TopLevelErrorBoundary) return // has more to tell
  // The names of the innermost views say enough.
  const views = componentStack?.trim().split('\n').slice(0, 12).join('\n')
  createPageLogger('renderer/views').error('a view could not be drawn:', failure, `\nin the view\n${views}`)
}
