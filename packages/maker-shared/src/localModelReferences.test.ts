/*
 * Checks which typed or pasted texts count as the name of a local model, and that page addresses
 * shrink to the short repository form.
 */
import { expect, it } from 'vitest'
import { parseLocalModelReference } from './localModelReferences'

const page = 'https://huggingface.co/unsloth/Qwen3-8B-GGUF'
const repository = 'hf.co/unsloth/Qwen3-8B-GGUF'

// A file name in the address supplies the tag, so "Qwen3-8B-Q4_K_M.gguf" gives "Q4_K_M"; otherwise
// the quant parameter does. Dot segments, other hosts and an owner without a repository give
// undefined.
it.each([
  [' qwen3:8b ', 'qwen3:8b'],
  ['someone/their-model', 'someone/their-model'],
  [`${repository}:Q4_K_M`, `${repository}:Q4_K_M`],
  [page, repository],
  [`${page}/blob/main/Qwen3-8B-Q4_K_M.gguf`, `${repository}:Q4_K_M`],
  [`${page}/resolve/main/Qwen3-8B-UD-Q4_K_XL.gguf?download=true`, `${repository}:UD-Q4_K_XL`],
  [`${page}?quant=IQ4_XS`, `${repository}:IQ4_XS`],
  ['https://HF.co/models/unsloth/Qwen3-8B-GGUF', repository],
  ['https://huggingface.co/datasets/unsloth/notes', undefined],
  ['https://huggingface.co/unsloth', undefined],
  ['https://example.com/unsloth/Qwen3-8B-GGUF', undefined],
  ['../../etc/passwd', undefined],
  ['hf.co/../secret', undefined],
  ['qwen3:..', undefined],
  ['', undefined],
])('%s is the model %s', (typed, reference) => {
  expect(parseLocalModelReference(typed)).toBe(reference)
})
