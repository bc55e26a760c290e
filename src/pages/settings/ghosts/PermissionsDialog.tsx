/*
 * Lists the permissions of a plug-in in a dialog, with their number in the description, taken from
 * the same items. The dialog is open as long as it is rendered, so the parent has to take it away
 * when onClosed is called.
 */
import type { GhostPermissionItem } from '@marnu/maker-shared/ghosts/permissions'
import { PluginPermissions } from '../../common/plugins/PluginPermissions'
import { useText } from '../../texts'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'

interface PermissionsDialogProps {
  readonly items: readonly GhostPermissionItem[]
  readonly onClosed: () => void
}

/** All that the user has agreed to. */
export function PermissionsDialog({ items, onClosed }: PermissionsDialogProps) {
  const t = useText()
  return (
    <Dialog
      exit={useDialogExit()}
      width={560}
      title={t('settings.ghosts.detail.permissionsTitle')}
      description={t('settings.ghosts.detail.permissionsDialogDescription', { count: items.length })}
      onDismissed={onClosed}
    >
      <PluginPermissions items={items} />
    </Dialog>
  )
}
