/*
 * Offers two buttons for one picture and leaves conversion, notices and failures to givePicture.
 */
import { Copy, Download } from 'lucide-react'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { copyPicture, savePicture } from './givePicture'

interface PictureButtonsProps {
  /** On the page's own origin. */
  readonly src: string
  readonly name: string
}

/** Copies and saves a picture that the page shows. */
export function PictureButtons({ src, name }: PictureButtonsProps) {
  const t = useText()
  // Handed over as a function, so nothing is fetched before a click, and a rejection ends up in
  // tellFailure.
  const read = async () => {
    // A fetch also resolves for a 404, whose body would otherwise pass as the picture.
    const answer = await fetch(src)
    return answer.ok ? answer.blob() : Promise.reject(new Error(`the picture can’t be read: ${answer.status}`))
  }
  return (
    <>
      <IconButton label={t('media.picture.copy')} icon={<Copy size={15} />} onClick={() => void copyPicture(read)} />
      <IconButton
        label={t('media.picture.save')}
        icon={<Download size={15} />}
        onClick={() => void savePicture(read, name)}
      />
    </>
  )
}
