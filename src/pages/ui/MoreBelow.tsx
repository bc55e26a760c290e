import { ChevronDown } from 'lucide-react'
import { useText } from '../texts'
import type { Reading } from './useReading'

interface MoreBelowProps {
  readonly reading: Reading
  readonly className: string | undefined
}

/** Says that a part of a question is out of sight, and leads on to it. */
export function MoreBelow({ reading: { isCut, goOn }, className }: MoreBelowProps) {
  const t = useText()
  return (
    isCut && (
      <button type="button" className={className} onClick={goOn}>
        <ChevronDown size={13} />
        {t('chat.permission.moreBelow')}
      </button>
    )
  )
}
