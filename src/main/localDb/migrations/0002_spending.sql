-- Nothing was ever written into these: sums can't tell what has been counted already.
DROP TABLE daily_spend;
DROP TABLE daily_session_usage;
DROP TABLE daily_model_usage;

CREATE TABLE spending (
  use_id TEXT NOT NULL,
  part INTEGER NOT NULL,
  day TEXT NOT NULL,
  used_at INTEGER NOT NULL,
  session_id TEXT,
  agent_kind TEXT NOT NULL,
  provider_id TEXT,
  model TEXT NOT NULL,
  input_tokens INTEGER NOT NULL DEFAULT 0,
  output_tokens INTEGER NOT NULL DEFAULT 0,
  cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cache_create_tokens INTEGER NOT NULL DEFAULT 0,
  cost_amount REAL,
  cost_currency TEXT,
  cost_basis TEXT,
  PRIMARY KEY (use_id, part)
);

CREATE INDEX spending_day_idx ON spending (day);
CREATE INDEX spending_session_idx ON spending (session_id);
