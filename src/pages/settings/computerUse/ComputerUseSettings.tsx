import { BrowserSection } from './BrowserSection'
import { DesktopSection } from './DesktopSection'
import { PhoneSection } from './PhoneSection'

/** What agents reach beside files and commands. Each part says what it needs, and whether it is ready. */
export function ComputerUseSettings() {
  return (
    <>
      <BrowserSection />
      <DesktopSection />
      <PhoneSection />
    </>
  )
}
