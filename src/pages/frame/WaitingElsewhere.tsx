import { useEffect, useRef, useState } from 'react'
import { sessionStore } from '../stores/sessions'
import { sessionActivity } from '../stores/sessions/sessionActivity'
import { sessionList } from '../stores/sessions/sessionList'
import { useText } from '../texts'
import unseen from '../ui/unseen.module.css'

/** Tells a screen reader, wherever its user is, when a session that isn't shown begins to wait: others see that in the list. */
export function WaitingElsewhere() {
  const t = useText()
  const [said, setSaid] = useState('')
  const latest = useRef(t)
  latest.current = t
  useEffect(() => {
    let before = sessionActivity.getSnapshot()
    return sessionActivity.subscribe(() => {
      const now = sessionActivity.getSnapshot()
      const isNew = (id: string) => now[id] === 'needs-interaction' && before[id] !== 'needs-interaction'
      const { rows } = sessionList.getSnapshot()
      const titles = rows.filter(({ id }) => isNew(id) && !sessionStore.isViewed(id)).map(({ title }) => title)
      before = now
      const t = latest.current
      // Words that stay the same are not told again.
      if (!Object.values(now).includes('needs-interaction')) setSaid('')
      if (!titles.length) return
      const names = titles.map((title) => title || t('sessionList.untitled'))
      setSaid(`${t('ccAgent.agentStatus.waiting')}: ${names.join(', ')}`)
    })
  }, [])
  return (
    <p role="status" className={unseen.unseen}>
      {said}
    </p>
  )
}
