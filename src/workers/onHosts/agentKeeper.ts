import { errorText } from '../../main/foundation/errorCode'
import { runOnHost } from '../../main/remoteHosts/keeper/there/program'
import { answerQuestion } from './questions'

// The build makes one file of it, which runs on SSH hosts with nothing but Node.
runOnHost(process.argv.slice(2), answerQuestion).catch((error) => {
  process.stderr.write(`${errorText(error)}\n`)
  process.exit(1)
})
