import type { JsonRecord } from '@marnu/maker-shared/records'
import type { PiAccess } from '../../modelProxy'
import type { PiRpcProcess } from './rpc/rpcProcess'

export interface Route {
  readonly providerId: string | null
  readonly model: string
}

/** The model that a process works with. It can change to those that its access names. */
export class RunningModel {
  readonly #access: PiAccess
  readonly #rpc: PiRpcProcess
  #route: Route

  constructor(access: PiAccess, rpc: PiRpcProcess, first: Route) {
    this.#access = access
    this.#rpc = rpc
    this.#route = first
  }

  get route(): Route {
    return this.#route
  }

  readonly set = async (model: string, providerId: string | null): Promise<boolean> => {
    const route = { providerId, model }
    const named = this.#access.nameOf(route)
    if (!named) return false
    const answer = await this.#rpc.request({ type: 'set_model', provider: named.provider, modelId: named.model })
    if (!answer.success) return false
    this.#access.changeRoute(route)
    this.#route = route
    return true
  }

  /** At its start pi may have taken another one, among names that are alike. */
  async correct(chosen: JsonRecord): Promise<void> {
    const { provider, model } = this.#access
    if (chosen.provider === provider && chosen.id === model) return
    const wanted = this.#route
    if (!(await this.set(wanted.model, wanted.providerId))) {
      throw new Error(`pi doesn't know the model '${wanted.model}'`)
    }
  }
}
