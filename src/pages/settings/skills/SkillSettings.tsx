import { Activity, useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { HubAddress } from './hub/HubAddress'
import { SkillHub } from './hub/SkillHub'
import { LocalSkills } from './LocalSkills'

/** The skills of this computer and, where the user has named a hub, those that others have published there. */
export function SkillSettings() {
  const t = useText()
  const { skillhub } = hostBridge
  const { answer: address, read } = useHostAnswer(skillhub.getAddress)
  const { answer: access, read: readAccess } = useHostAnswer(skillhub.getAccess)
  // Asked once: what is installed meanwhile is the latest version.
  const { answer: updates = [], read: readUpdates } = useHostAnswer(skillhub.sync)
  const [view, setView] = useState<'here' | 'hub'>('here')
  const [hubChanges, setHubChanges] = useState(0)
  const identity = access?.kind === 'signed-in' ? access.identity : undefined
  const isInHub = Boolean(address) && view === 'hub'
  return (
    <>
      {address && (
        <div>
          <SegmentedControl
            aria-label={t('skills.hub.view')}
            value={view}
            onValueChange={setView}
            options={[
              { value: 'here', label: t('skills.hub.here') },
              { value: 'hub', label: t('skills.hub.title') },
            ]}
          />
        </div>
      )}
      {/* On the way back, each is as the user has left it. */}
      <Activity mode={isInHub ? 'hidden' : 'visible'}>
        <LocalSkills updates={updates} identity={identity} onPublished={() => void readUpdates()} />
      </Activity>
      {address && (
        <Activity mode={isInHub ? 'visible' : 'hidden'}>
          {/* What was chosen of another hub, or as somebody else, may not be there any more. */}
          <SkillHub key={hubChanges} updates={updates} identity={identity} />
        </Activity>
      )}
      {address !== undefined && !isInHub && (
        <HubAddress
          address={address}
          access={access}
          onChanged={() => {
            setHubChanges((count) => count + 1)
            void read()
            void readAccess()
            void readUpdates()
          }}
        />
      )}
    </>
  )
}
