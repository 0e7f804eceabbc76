/*
 * Gives the section rules one view of an ordered run of sections, whether it is a stored document
 * or a list inside a message. Callers turn an id into an index, step to neighbouring indexes and
 * read the sections there. Both implementations only borrow what they are built from.
 */
#ifndef SYNCER_CORE_SECTION_RESOLVER_H_
#define SYNCER_CORE_SECTION_RESOLVER_H_

#include <map>
#include <string>
#include <vector>

#include "syncer.pb.h"

namespace syncer {

class Database;

// Sections in document order, for working out how one of them looks among its neighbours.
class SectionsResolveDataSource {
 public:
  // Returns false if the section can't be had; the rules then pass over it.
  virtual bool ReadSection(const std::string& id, Section* out) const = 0;
  // The index must be from 0 to NumSections() - 1.
  virtual std::string SectionIdAt(int index) const = 0;
  // -1 where the source doesn't have it.
  virtual int IndexOfSection(const std::string& id) const = 0;
  virtual int NumSections() const = 0;

 protected:
  // Protected and not virtual, so a source can't be deleted through this interface.
  ~SectionsResolveDataSource() = default;
};

// A stored document.
class DatabaseSectionsResolveDataSource final : public SectionsResolveDataSource {
 public:
  // The pointers are kept, so all three objects must outlive the source.
  DatabaseSectionsResolveDataSource(const Database* database, const std::vector<std::string>* ids,
                                    const std::map<std::string, int>* positions)
      : database_(database), ids_(ids), positions_(positions) {}

  bool ReadSection(const std::string& id, Section* out) const override;
  std::string SectionIdAt(int index) const override;
  int IndexOfSection(const std::string& id) const override;
  int NumSections() const override;

 private:
  const Database* const database_;
  const std::vector<std::string>* const ids_;
  // From each id to its index in ids_.
  const std::map<std::string, int>* const positions_;
};

// The sections inside a message's annotation.
class MessageAnnotationSectionsResolveDataSource final : public SectionsResolveDataSource {
 public:
  explicit MessageAnnotationSectionsResolveDataSource(
      const google::protobuf::RepeatedPtrField<Section>* sections)
      : sections_(sections) {}

  bool ReadSection(const std::string& id, Section* out) const override;
  std::string SectionIdAt(int index) const override;
  int IndexOfSection(const std::string& id) const override;
  int NumSections() const override;

 private:
  // Not a copy: changes made to the list while resolving are seen by later reads.
  const google::protobuf::RepeatedPtrField<Section>* const sections_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_SECTION_RESOLVER_H_
