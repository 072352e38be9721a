import type { TableName } from './tables.ts';

/**
 * Columns appended to a table that lacks them, in this order. New databases get them the same way. An existing column
 * is never redeclared.
 */
export const ADDED_COLUMNS: { readonly [table in TableName]?: string } = {
  cases: `
    description TEXT
    type TEXT
    priority TEXT
    status TEXT
    investigator TEXT
    secondary_investigator TEXT
    final_reviewer TEXT
    location_code TEXT
    classification_code TEXT
    opened_at TEXT
    updated_at TEXT
    police_ref TEXT
    legal_ref TEXT
    complaint_ref TEXT
    other_ref TEXT
    tags_json TEXT
    assets_json TEXT
    people_json TEXT
    vehicles_json TEXT
    orgs_json TEXT
    places_json TEXT
    archived INTEGER NOT NULL DEFAULT 0
    incident_start_at TEXT
    incident_end_at TEXT
    reported_at TEXT
    loss_impact_json TEXT
    closed_at TEXT
    archived_at TEXT
    archived_by TEXT
    reopened_at TEXT
    reopened_by TEXT
    retention_hold INTEGER NOT NULL DEFAULT 0
    retention_hold_reason TEXT
    archive_due_at TEXT
    purge_due_at TEXT`,

  case_notes: `
    intake TEXT
    investigation TEXT
    conclusion TEXT
    updated_at TEXT`,

  tags: `
    name TEXT
    normalized_name TEXT
    color TEXT
    created_at TEXT
    updated_at TEXT`,

  case_tags: `
    created_at TEXT`,

  case_assets: `
    name TEXT
    asset_number TEXT
    type TEXT
    serial TEXT
    location TEXT
    value REAL
    condition TEXT
    is_stolen INTEGER NOT NULL DEFAULT 0 CHECK (is_stolen IN (0, 1))
    notes TEXT
    photo TEXT
    photo_original_path TEXT
    photo_original_name TEXT
    photo_original_hash TEXT
    photo_original_mime TEXT
    photo_original_size INTEGER
    created_at TEXT
    updated_at TEXT`,

  case_people: `
    first_name TEXT
    last_name TEXT
    role TEXT
    phone TEXT
    email TEXT
    notes TEXT
    photo TEXT
    photo_original_path TEXT
    photo_original_name TEXT
    photo_original_hash TEXT
    photo_original_mime TEXT
    photo_original_size INTEGER
    created_at TEXT
    updated_at TEXT`,

  case_places: `
    street TEXT
    city TEXT
    province TEXT
    country TEXT
    notes TEXT
    created_at TEXT
    updated_at TEXT`,

  case_alarms: `
    device_name TEXT
    device_type TEXT
    device_identifier TEXT
    event_at TEXT
    response_type TEXT
    notes TEXT
    photo TEXT
    photo_original_path TEXT
    photo_original_name TEXT
    photo_original_hash TEXT
    photo_original_mime TEXT
    photo_original_size INTEGER
    created_at TEXT
    updated_at TEXT`,

  evidence: `
    doc_type TEXT
    priority_tag TEXT
    classification_code TEXT
    naming_location_code TEXT
    export_selected INTEGER NOT NULL DEFAULT 1
    created_at TEXT
    updated_at TEXT
    flags_json TEXT
    size_bytes INTEGER
    mime_type TEXT
    imported_by TEXT
    event_at TEXT
    packaged_at TEXT
    locked_at TEXT
    sha256_hash TEXT
    verified_at TEXT
    last_verified_hash TEXT
    last_verify_result TEXT
    image_path TEXT
    attachment_path TEXT
    attachment_name TEXT
    attachment_hash TEXT
    source_mac_times_json TEXT
    intake_device TEXT
    parent_id INTEGER
    derived_method TEXT
    item_type TEXT NOT NULL DEFAULT 'file'
    unlocked_at TEXT
    imported_by_name TEXT`,

  evidence_notes: `
    note TEXT
    updated_at TEXT`,

  evidence_custody_events: `
    verified_hash TEXT`,

  tasks: `
    due_date TEXT
    priority TEXT
    assignee TEXT
    status TEXT
    completed_at TEXT
    created_at TEXT
    updated_at TEXT`,

  findings: `
    description TEXT
    severity TEXT
    status TEXT
    created_at TEXT
    updated_at TEXT`,

  comments: `
    context TEXT
    author TEXT
    body TEXT
    created_at TEXT
    reply_to INTEGER`,

  packages: `
    name TEXT
    created_at TEXT
    file_path TEXT
    evidence_ids_json TEXT
    size_bytes INTEGER
    package_hash TEXT
    version INTEGER
    actor TEXT
    purpose TEXT`,

  recon_sources: `
    original_name TEXT
    date_order TEXT NOT NULL DEFAULT 'auto'
    time_zone TEXT`,

  recon_clips: `
    file_hash TEXT
    original_name TEXT
    assumed_start_at TEXT`,

  recon_mapping_templates: `
    date_order TEXT NOT NULL DEFAULT 'auto'`,

  case_map_items: `
    item_type TEXT
    label TEXT
    icon_key TEXT
    icon_size TEXT NOT NULL DEFAULT 'medium'
    note TEXT
    color TEXT
    lat REAL
    lng REAL
    lat2 REAL
    lng2 REAL
    radius_m REAL
    place_id INTEGER
    category TEXT
    weight REAL
    source_ref TEXT
    path_points_json TEXT
    fov_angle_deg REAL
    motion_path_id INTEGER
    motion_speed TEXT
    motion_delay_ms INTEGER
    linked_entity_type TEXT
    linked_entity_id TEXT
    linked_entity_label TEXT
    created_by TEXT
    created_at TEXT
    updated_at TEXT
    workspace_id TEXT
    drawn_on_map INTEGER`,

  case_map_artifacts: `
    workspace_id TEXT`,

  case_map_plan_revisions: `
    workspace_id TEXT
    aligned_on_map INTEGER`,

  case_map_state: `
    locked_lat REAL
    locked_lng REAL
    locked_zoom INTEGER
    locked_width INTEGER
    locked_height INTEGER
    heatmap_enabled INTEGER
    heatmap_radius INTEGER
    heatmap_blur INTEGER
    heatmap_opacity REAL
    heatmap_gradient_json TEXT
    current_artifact_id TEXT REFERENCES case_map_artifacts (id) ON DELETE SET NULL
    active_plan_revision_id TEXT REFERENCES case_map_plan_revisions (id) ON DELETE SET NULL
    plan_view_enabled INTEGER NOT NULL DEFAULT 0 CHECK (plan_view_enabled IN (0, 1))`,
};
