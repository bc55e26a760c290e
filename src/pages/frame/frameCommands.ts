import type { MenuAction } from '@marnu/maker-shared/menuActions'
import { useMemo } from 'react'
import { useNavigate } from 'react-router'
import { NEW_SESSION_PATH } from '../common/places'
import { settingsPath } from '../common/settingsPath'
import { frameState } from './frameState'

export type Commands = Readonly<Partial<Record<MenuAction, () => void>>>

/** What the commands of the app do, wherever they come from: this page's own menu, the tray, a shortcut. */
export function useCommands() {
  const navigate = useNavigate()
  return useMemo(() => {
    // The next letter is already meant for the new session.
    const startSession = () => void navigate(NEW_SESSION_PATH, { flushSync: true })
    return {
      'new-maker': startSession,
      'new-maker-shortcut': startSession,
      'open-settings': () => void navigate(settingsPath()),
      'open-about': () => void navigate(settingsPath('about')),
      'toggle-sidebar': frameState.toggleSidebar,
    } satisfies Commands
  }, [navigate])
}
