/*
 * Turns the proxy wish of a host into a form of plain texts and switches, and draws the fields for
 * it. The component keeps no state: each edit hands the parent a whole new form, which comes back
 * as a prop. The form carries the texts of both modes at once, so what was typed for one outlives
 * a look at the other.
 */
import type { AgentProxy, AgentProxyForm } from '@marnu/maker-shared/remoteHosts/agentProxy'
import { useText } from '../../texts'
import { Field, TextField } from '../../ui/Field'
import { Select } from '../../ui/Select'

const DEFAULT_PORT = '18080'

/** The fields as a host's wish fills them. */
export function proxyFormOf(proxy: AgentProxy | undefined): AgentProxyForm {
  // Narrows the type: the address and ports below exist only in this mode.
  const tunnel = proxy?.mode === 'tunnel' ? proxy : undefined
  const host = tunnel?.localHost.includes(':') ? `[${tunnel.localHost}]` : tunnel?.localHost
  return {
    agentProxyEnabled: proxy !== undefined,
    agentProxyMode: proxy?.mode ?? 'tunnel',
    agentProxyAddr: tunnel ? `${host}:${tunnel.localPort}` : '',
    agentProxyRemotePort: tunnel ? String(tunnel.remotePort) : DEFAULT_PORT,
    agentProxyUrl: proxy?.mode === 'env' ? proxy.proxyUrl : '',
  }
}

interface AgentProxyFieldsProps {
  readonly form: AgentProxyForm
  /**
   * HostDialog fills these under the very names that validateAgentProxyForm reports, so the keys
   * must stay equal to those.
   */
  readonly problems: {
    readonly agentProxyAddrInvalid?: string
    readonly agentProxyRemotePortInvalid?: string
    readonly agentProxyUrlInvalid?: string
  }
  readonly onChange: (form: AgentProxyForm) => void
}

/** How agents on the host reach the network. */
export function AgentProxyFields({ form, problems, onChange }: AgentProxyFieldsProps) {
  const t = useText()
  // The select has one value where the form has two: the switch and the mode. A form that is
  // switched off shows 'off', whatever mode it still holds.
  const mode = form.agentProxyEnabled ? form.agentProxyMode : 'off'
  // 'off' only clears the switch, as spreading false adds nothing. Going from 'env' to 'off'
  // leaves agentProxyMode at 'env' and the address in place.
  const choose = (next: AgentProxy['mode'] | 'off') =>
    onChange({ ...form, agentProxyEnabled: next !== 'off', ...(next !== 'off' && { agentProxyMode: next }) })
  return (
    <>
      <Field label={t('settings.remote.add.agentProxy')}>
        {(attributes) => (
          <Select
            {...attributes}
            value={mode}
            onValueChange={choose}
            options={[
              { value: 'off', label: t('settings.remote.add.proxyOff') },
              { value: 'tunnel', label: t('settings.remote.add.proxyTunnel') },
              { value: 'env', label: t('settings.remote.add.proxyEnv') },
            ]}
          />
        )}
      </Field>
      {mode === 'tunnel' && (
        <>
          <TextField
            label={t('settings.remote.add.agentProxyAddr')}
            error={problems.agentProxyAddrInvalid}
            placeholder="127.0.0.1:8080"
            value={form.agentProxyAddr}
            onValueChange={(agentProxyAddr) => onChange({ ...form, agentProxyAddr })}
          />
          <TextField
            label={t('settings.remote.add.agentProxyRemotePort')}
            hint={t('settings.remote.add.agentProxyRemotePortHint')}
            error={problems.agentProxyRemotePortInvalid}
            inputMode="numeric"
            value={form.agentProxyRemotePort}
            onValueChange={(agentProxyRemotePort) => onChange({ ...form, agentProxyRemotePort })}
          />
        </>
      )}
      {mode === 'env' && (
        <TextField
          label={t('settings.remote.add.agentProxyUrl')}
          error={problems.agentProxyUrlInvalid}
          placeholder="http://proxy.example.com:3128"
          value={form.agentProxyUrl}
          onValueChange={(agentProxyUrl) => onChange({ ...form, agentProxyUrl })}
        />
      )}
    </>
  )
}
