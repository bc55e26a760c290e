/*
 * Looks for unnamed media as the worker data requests, off the main thread, and answers once.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { findUnnamedMedia, type UnnamedMediaRequest } from '../main/media/unused/unnamedMedia'

void answerOnce(() => findUnnamedMedia(workerData as UnnamedMediaRequest))
