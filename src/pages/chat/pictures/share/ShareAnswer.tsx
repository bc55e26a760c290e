import { ImageDown } from 'lucide-react'
import { useState } from 'react'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { ShareDialog } from './ShareDialog'

/** Makes a picture of the answer that this button stands below. */
export function ShareAnswer() {
  const t = useText()
  const [answer, setAnswer] = useState<HTMLElement>()
  return (
    <>
      <IconButton
        label={t('media.share.action')}
        icon={<ImageDown size={14} />}
        onClick={({ currentTarget }) => setAnswer(currentTarget.closest('article') ?? undefined)}
      />
      {answer && <ShareDialog answer={answer} onClosed={() => setAnswer(undefined)} />}
    </>
  )
}
