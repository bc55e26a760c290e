import type { RemoteHostList } from '@marnu/maker-shared/remoteHosts/hosts'
import { useEffect, useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'

const { remoteSsh } = hostBridge

/** The hosts as they are now. `take` is for what the host answers to a change. */
export function useRemoteHosts() {
  const { answer, failure, read } = useHostAnswer(remoteSsh.listHosts)
  const [list, take] = useState<RemoteHostList>()
  useEffect(() => take(answer), [answer])
  useEffect(
    () =>
      remoteSsh.onHostChanged((host) =>
        take((before) => before && { ...before, hosts: before.hosts.map((one) => (one.id === host.id ? host : one)) }),
      ),
    [],
  )
  return { list, failure, read, take }
}
