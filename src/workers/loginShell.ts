/*
 * Asks shell-env for the environment of the user's shell and answers once.
 */
import { shellEnv } from 'shell-env'
import { answerOnce } from '../main/foundation/threads'

void answerOnce(() => shellEnv())
