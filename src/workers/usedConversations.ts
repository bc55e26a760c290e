/*
 * Finds the used conversations for the string in the worker data and answers once.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { findUsedConversations } from '../main/localDb/usedConversations'

void answerOnce(() => findUsedConversations(workerData as string))
