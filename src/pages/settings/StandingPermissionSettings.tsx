/*
 * Shows the permissions that agents hold for good, each with a button that takes it back. The list
 * is loaded once when the page mounts; after that, each removal replaces it with the remaining
 * list that the host returns. Keyboard focus is then moved on, because the button that was pressed
 * disappears with its row.
 */
import type { StandingPermission } from '@marnu/maker-shared/channels'
import { displayCommandFromPosixShellWrapper } from '@marnu/maker-shared/toolCalls/shellWords'
import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { showFailure, tellFailure } from '../common/tellFailure'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { type Translate, useText } from '../texts'
import { Button } from '../ui/Button'
import { notices } from '../ui/notices'
import { SettingGroup, SettingRow } from '../ui/SettingRow'
import { focusNear } from './focusNear'
import styles from './StandingPermissionSettings.module.css'

/** What agents may do for good, and the way to take it back. */
export function StandingPermissionSettings() {
  const t = useText()
  const [permissions, setPermissions] = useState<readonly StandingPermission[]>()
  const rows = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { list } = hostBridge.standingPermissions
    list().then(setPermissions, showFailure)
  }, [])
  // Undefined means not loaded, or that loading failed; an empty list is a real answer and gets a
  // row of its own saying there are none.
  if (!permissions) return null

  const takeBack = async (id: string, place: number) => {
    await tellFailure(async () => {
      const left = await hostBridge.standingPermissions.takeBack(id)
      // React would otherwise be free to redraw later. The row has to be gone from the page before
      // `focusNear` looks through the buttons, or it could pick the one about to vanish.
      flushSync(() => setPermissions(left))
      notices.info(t('permissionReview.standing.takenBack'))
    })
    // `place` is the index the row had before removal. Taking back the second of three passes 1,
    // which is where the former third row now stands if the order was kept.
    focusNear(rows.current, 'button', place)
  }
  return (
    <div ref={rows}>
      <SettingGroup title={t('permissionReview.standing.title')} hint={t('permissionReview.standing.hint')}>
        {!permissions.length && (
          <SettingRow label={<span>{t('permissionReview.standing.none')}</span>}>{() => null}</SettingRow>
        )}
        {permissions.map((permission, place) => (
          <SettingRow
            key={permission.id}
            label={<span className={styles.subject}>{describe(permission, t)}</span>}
            hint={visibleText(permission.folder)}
          >
            {(label) => (
              <Button aria-describedby={label} onClick={() => void takeBack(permission.id, place)}>
                {t('permissionReview.standing.takeBack')}
              </Button>
            )}
          </SettingRow>
        ))}
      </SettingGroup>
    </div>
  )
}

/**
 * Undefined content means the permission covers every use of the tool. For `Bash` the command is
 * shown without its shell wrapper, or as stored when the helper yields nothing. Content goes
 * through `visibleText` last, after unwrapping, so that what is shown is what was treated.
 */
function describe({ toolName, content }: StandingPermission, t: Translate): string {
  if (content === undefined) return t('permissionReview.standing.everyUse', { tool: toolName })
  if (toolName !== 'Bash') return visibleText(`${toolName} ${content}`)
  return visibleText(displayCommandFromPosixShellWrapper(content) ?? content)
}
