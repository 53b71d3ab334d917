// @ts-nocheck: it runs in gjs, which brings its own names.

// A WebKit window for gjs, driven by WebKitWebDriver. It stores website data on the disk, which MiniBrowser doesn't.

imports.gi.versions.Gtk = '3.0';
imports.gi.versions.WebKit2 = '4.1';
const { Gtk, WebKit2 } = imports.gi;

const [folder, ...features] = ARGV;

Gtk.init(null);
const settings = new WebKit2.Settings({
  enable_webgl: true,
  enable_media_stream: true,
  enable_mock_capture_devices: true,
});
const allFeatures = WebKit2.Settings.get_all_features();
for (let i = 0; i < allFeatures.get_length(); i++) {
  const feature = allFeatures.get(i);
  if (features.includes(feature.get_identifier())) settings.set_feature_enabled(feature, true);
}
const websiteDataManager = new WebKit2.WebsiteDataManager({
  base_data_directory: `${folder}/data`,
  base_cache_directory: `${folder}/cache`,
});
const context = new WebKit2.WebContext({ website_data_manager: websiteDataManager });
context.set_automation_allowed(true);
context.connect('automation-started', (_, session) => {
  session.connect('create-web-view', () => {
    const window = new Gtk.Window({ default_width: 1440, default_height: 900 });
    const view = new WebKit2.WebView({
      web_context: context,
      settings,
      is_controlled_by_automation: true,
      website_policies: new WebKit2.WebsitePolicies({ autoplay: WebKit2.AutoplayPolicy.ALLOW }),
    });
    view.connect('permission-request', (_, request) => {
      request.allow();
      return true;
    });
    window.add(view);
    window.show_all();
    return view;
  });
});
Gtk.main();
