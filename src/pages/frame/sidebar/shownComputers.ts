import { chooseNewSessionComputer } from '../../stores/newSessionPlace'
import { changeSidebarView, sidebarView, THIS_COMPUTER, toggled } from './sidebarView'

/** Takes a computer into the list of those whose sessions show, or out of it. Who sees one alone begins there, too. */
export function toggleShownComputer(deviceId: string): void {
  const computers = toggled(sidebarView().getSnapshot().computers, deviceId)
  changeSidebarView({ computers })
  const [only] = computers.length === 1 ? computers : []
  chooseNewSessionComputer(only === THIS_COMPUTER ? undefined : only)
}
