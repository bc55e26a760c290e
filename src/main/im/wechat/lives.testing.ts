/** Everything that the app asks for goes through here, and at some point nothing comes back any more. */
export function createLife(endsAfter: number) {
  let steps = 0
  let end = () => {}
  const ended = new Promise<'killed'>((resolve) => {
    end = () => resolve('killed')
  })
  const step = () => {
    if (steps++ < endsAfter) return undefined
    end()
    return new Promise<never>(() => {})
  }
  const watch = <T extends object>(target: T): T =>
    new Proxy(target, {
      get(_, name) {
        const member = Reflect.get(target, name, target)
        if (typeof member !== 'function') return member
        return async (...args: unknown[]) => {
          await step()
          const answer = await member.apply(target, args)
          await step()
          return answer
        }
      },
    })
  return { watch, ended }
}
