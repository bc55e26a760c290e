/*
 * Plays an attachment in a dialog. The kind of media comes from the path and the source from
 * attachmentAddress; the dialog opens under the attachment's name even if one of them is missing.
 */
import { MediaPlayer } from '../../common/pictures/MediaPlayer'
import { mediaKindOf } from '../../common/pictures/mediaKinds'
import type { ComposerAttachment } from '../../stores/composerDrafts'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { attachmentAddress } from './attachmentAddress'

interface PlayerDialogProps {
  readonly attachment: ComposerAttachment
  readonly onClosed: () => void
}

/** An attached sound or film, to be looked at before it is sent. */
export function PlayerDialog({ attachment, onClosed }: PlayerDialogProps) {
  const exit = useDialogExit()
  const { name, path } = attachment
  const kind = mediaKindOf(path)
  const src = attachmentAddress(attachment)
  // Without a kind or an address the dialog stays empty instead of mounting a player.
  return (
    <Dialog exit={exit} title={name} width={720} onDismissed={onClosed}>
      {kind && src && <MediaPlayer kind={kind} src={src} name={name} />}
    </Dialog>
  )
}
