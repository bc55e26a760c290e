/*
 * Builds the desktop command that handles package requests typed in a pi session. The arguments
 * are read first as a question about pi and then as a package command; what fits neither gets the
 * usage text. Answers to questions and hints go out as notices, whereas the outcome of a package
 * command is stored as an assistant message of the session.
 */
import { desktopCommandChannels } from '@marnu/maker-shared/channels'
import { createId } from '@paralleldrive/cuid2'
import { repeatAfterLoss } from '../localDb'
import type { DesktopCommand } from '../sessions/desktopCommands'
import { storeMessage } from '../sessions/persister/storeMessage'
import type { Core } from './core'
import type { Data } from './data'
import type { Sessions } from './sessions'

/** "/pi install …" in a session with pi: what one would type in a terminal works on the packages that the app keeps. */
export function piPackageCommand({ texts }: Core, { captureOwner }: Data, { agents }: Sessions): DesktopCommand {
  return {
    name: 'pi',
    description: () => texts.t('settings.piPackages.command.description'),
    isVisible: ({ agentKind, sessionId }) => agentKind === 'pi' && sessionId !== undefined,
    isForDesk: true,
    async execute({ sessionId, workingDir, args }) {
      // Captured before the first await, so that the notices and the stored message keep to one
      // owner however long the import or the installation takes.
      const owner = captureOwner()
      const { readPackageCommand, readQuestionAboutPi, runPackageCommand } = await import(
        '../agents/pi/packages/packageCommand'
      )
      const say = (text: string) => owner.push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text })
      const about = readQuestionAboutPi(args)
      if (about === 'models') return say(texts.t('settings.piPackages.command.models'))
      if (about === 'version') {
        const version = (await (await agents.piPackages()).piVersion()) ?? ''
        return say(texts.t('settings.piPackages.command.version', { version }))
      }
      const command = readPackageCommand(args)
      if (!command) return say(texts.t('settings.piPackages.command.usage'))
      // These two actions get a notice before the work starts; for the others the stored message
      // is the first sign.
      if (command.action === 'install' || command.action === 'update') say(texts.t('settings.piPackages.adding'))
      const content = await runPackageCommand(await agents.piPackages(), command, workingDir, texts.t)
      // Built once, outside the function that is repeated, so each attempt stores the same
      // clientId and createdAt instead of a different message.
      const message = { sessionId, clientId: createId(), role: 'assistant', content, createdAt: Date.now() } as const
      await repeatAfterLoss(() => storeMessage(owner, { ...message, isPreview: true }))
    },
  }
}
