/*
 * Rewrites the databases listed as strings in the worker data and answers once when done.
 */
import { workerData } from 'node:worker_threads'
import { rewriteDatabases } from '../main/agents/codex/records/rewriteDatabases'
import { answerOnce } from '../main/foundation/threads'

void answerOnce(() => rewriteDatabases(workerData as readonly string[]))
