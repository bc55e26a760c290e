import { AsyncLocalStorage } from 'node:async_hooks'

interface Scope {
  readonly rpcId: string
  isActive: boolean
}

/** By which request work was begun, however long it takes and whatever it waits for. */
export function createRequestScopes() {
  const current = new AsyncLocalStorage<Scope | undefined>()
  const active = new Map<string, Scope>()
  return {
    run(rpcId: string | undefined, work: () => void): void {
      const scope = rpcId === undefined ? undefined : { rpcId, isActive: true }
      if (scope) active.set(scope.rpcId, scope)
      current.run(scope, work)
    },
    settle(rpcId: string): void {
      const scope = active.get(rpcId)
      if (scope) scope.isActive = false
      active.delete(rpcId)
    },
    /** Throws when the request is over: what it wanted is of no use to anybody. */
    current(): string | undefined {
      const scope = current.getStore()
      if (scope && !scope.isActive) throw new Error('The originating Node request has ended')
      return scope?.rpcId
    },
  }
}
